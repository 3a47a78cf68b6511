// The agent manager's answer to a request for a whole team: new agents join one after the other.
import type { Script } from './script.ts';

const STEP_MS = 1200;

export const wantsTeam = (message: string) => /full management team|צוות ניהולי/i.test(message);

export const teamBuilder: Script = async function* ({ message, pause }) {
  const about = message.split('\n\n').slice(1).join(' ');
  yield { step: 'Reading about your business' };
  await pause(STEP_MS);
  for (const [name, role] of [
    ['Alma Reed', 'General manager'],
    ['Ido Stern', 'Sales'],
    ['Nell Avery', 'Customer service'],
  ] as const) {
    yield { step: `Creating ${name}` };
    await pause(STEP_MS);
    yield { hires: { name, role } };
  }
  yield {
    say: `Your team is here: a general manager, with sales and customer service.${about && ` I wrote them for this: “${about}”`}`,
  };
};
