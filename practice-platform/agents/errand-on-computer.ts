import type { Outcome, Script } from './script.ts';

const map = 'https://www.openstreetmap.org/';

/** Puts the message on the owner's clipboard, opens the address in it (else a map) and tells what came of each. */
export const errandOnComputer: Script = async function* ({ message, computer }) {
  if (!computer.can('clipboard_write') || !computer.can('open_url')) {
    yield { say: 'I would put this on your clipboard, but the app on your computer cannot do that for me.' };
    return;
  }
  yield { say: 'I will put this on your clipboard.' };
  const copied = await computer.ask('clipboard_write', { text: message });

  const url = /https?:\/\/\S+/.exec(message)?.[0] ?? map;
  yield { say: `${told(copied, 'It is on your clipboard.')} Next I will open ${url} for you.` };
  const opened = await computer.ask('open_url', { url });
  yield { say: told(opened, 'The page is open in your browser.') };
};

function told({ status, result, error }: Outcome, success: string): string {
  if (status !== 'completed')
    return `That did not work: the request came back as "${status}" (${error ?? 'no answer'}).`;
  const { reason }: { reason?: string } = Object(result);
  return reason ? `That did not work: ${reason}.` : success;
}
