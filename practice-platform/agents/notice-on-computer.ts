import type { Script } from './script.ts';

/** Shows the message as a notice on the owner's computer and tells what came of it. */
export const noticeOnComputer: Script = async function* ({ message, computer }) {
  if (!computer.can('notify')) {
    yield { say: 'I would show this as a notice on your computer, but the app there cannot do that for me.' };
    return;
  }
  yield { say: 'I will show this as a notice on your computer.' };
  const { status, error } = await computer.ask('notify', { title: 'A reminder', body: message });
  if (status === 'completed') yield { say: 'Done: your computer took the notice.' };
  else yield { say: `That did not work: the request came back as "${status}". ${error ?? ''}` };
};
