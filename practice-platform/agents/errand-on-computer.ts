import { whyNot, type Outcome, type Script } from './script.ts';

const map = 'https://www.openstreetmap.org/';

/**
 * Copies the message to the owner's clipboard, opens the address in the message, else a map, and reports both results.
 */
export const errandOnComputer: Script = async function* ({ message, computer }) {
  if (!computer.can('clipboard_write') || !computer.can('open_url')) {
    yield { say: 'I can’t copy this to your clipboard because the app on your computer doesn’t support it.' };
    return;
  }
  yield { say: 'I’ll copy this to your clipboard.' };
  const copied = await computer.ask('clipboard_write', { text: message });
  const ofCopying = told(copied, 'It’s on your clipboard.');

  const url = /https?:\/\/\S+/.exec(message)?.[0] ?? map;
  yield { say: `${ofCopying} Next, I’ll open ${url} for you.` };
  const opened = await computer.ask('open_url', { url });
  yield { say: `${ofCopying} ${told(opened, 'The page is open in your browser.')}` };
};

function told(outcome: Outcome, success: string): string {
  if (outcome.status !== 'completed') return `That didn’t work. ${whyNot(outcome)}`;
  const { reason }: { reason?: string } = Object(outcome.result);
  return reason ? `That didn’t work: ${reason}.` : success;
}
