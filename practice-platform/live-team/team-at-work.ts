// Agents that find work by themselves, so that there is something to see without a command.
import { practiceAccounts, type Accounts } from '../accounts/accounts.ts';
import type { Businesses } from '../businesses/businesses.ts';
import { school } from '../businesses/school.ts';
import type { Conversations } from '../conversations/conversations.ts';
import { team } from '../scenes/team.ts';
import type { Call } from '../server/routes.ts';

const EVERY_MS = 4000;
const MOST = 6;
const work = [
  'Answer the new reviews',
  'Plan next week’s posts',
  'Check the open invoices',
  'Write to yesterday’s visitors',
  'Sum up the feedback of the spring course',
];

export function teamAtWork(
  accounts: Accounts,
  businesses: Businesses,
  conversations: Conversations,
  address: string,
) {
  let timer: NodeJS.Timeout | undefined;
  let turn = 0;

  /** The agents start their work with this request, as if the owner had sent it. */
  const call: Call = {
    method: 'POST',
    path: '',
    ids: {},
    query: new URLSearchParams(),
    body: {},
    bytes: Buffer.alloc(0),
    headers: {
      host: new URL(address).host,
      cookie: `qve2_session=${accounts.sessionToken(practiceAccounts[0]!.email)}`,
      'x-business-id': school.id,
    },
    gone: new AbortController().signal,
  };

  function beginNext() {
    const agents = businesses
      .agentsOf(call)
      .filter(({ isManager, status }) => !isManager && status !== 'paused');
    const atWork = agents.filter((agent) => conversations.liveStatuses(agent).length).length;
    const agent = agents[(turn * 7) % agents.length];
    const title = work[turn++ % work.length]!;
    if (!agent || atWork >= MOST || conversations.liveStatuses(agent).length) return;
    const leads = agents.some(({ superior }) => superior === agent);
    conversations.startWork(call, agent, { title, script: leads ? team(8) : undefined });
  }

  return {
    isOn: () => timer !== undefined,
    switchTo(on: boolean) {
      clearInterval(timer);
      timer = on ? setInterval(beginNext, EVERY_MS) : undefined;
      if (on) beginNext();
    },
  };
}
