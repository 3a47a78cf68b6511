// Runs that cost credits: a history for the practice agents, and every run that has ended on this platform.
import type { Agent } from '../businesses/businesses.ts';
import { staff } from '../businesses/collection.ts';
import { CREDITS_OF_A_RUN } from '../conversations/conversation-history.ts';
import type { ConversationStore } from '../conversations/conversation-store.ts';
import { timeIn } from '../server/routes.ts';

/** Together, the runs of the last 30 days cost 40 credits. */
const history = [
  { hoursAgo: 1, credits: 3, channel: 'agent_chat', preview: 'How did the week go?' },
  { hoursAgo: 3, credits: 1, channel: 'agent_heartbeat', preview: 'Nothing new.' },
  { hoursAgo: 30, credits: 5, channel: 'whatsapp', preview: 'Took an order for Friday.' },
  { hoursAgo: 60, credits: 9, channel: 'agent_task', preview: 'The weekly summary is ready.' },
  { hoursAgo: 200, credits: 8, channel: 'agent_task', preview: 'The site didn’t answer.', status: 'failed' },
  { hoursAgo: 400, credits: 14, channel: 'email', preview: 'Answered a question about an order.' },
  { hoursAgo: 1100, credits: 21, channel: 'agent_chat', preview: 'Planned the season.' },
];

/** Multiplies the history's credits for each agent. Agents created by the owner have no history. */
const weights: Record<string, number> = {
  'agent-maya': 6,
  'agent-noa': 4,
  'agent-ben': 10,
  'agent-iris': 17,
  'agent-omar': 2,
  'agent-clara': 1,
  'agent-ruth': 2,
  'agent-adam': 3,
  'agent-hugo': 1,
};
const weightOf = ({ id }: Agent) => weights[id] ?? Number(/^agent-hotel-(\d+)$/.exec(id)?.[1] ?? 0) % 7;

/** Runs of the last `hours`, in no particular order. */
export function spentRuns(store: ConversationStore, agent: Agent, hours: number) {
  const weight = weightOf(agent);
  const ready = (weight ? history : []).map(({ hoursAgo, credits, ...run }) => ({
    status: 'completed',
    ...run,
    credits: credits * weight,
    created_at: timeIn(-hoursAgo * (1 + weight / 50)),
  }));
  const made = store.of(agent.id).flatMap(({ runs = [], channel = 'agent_chat', title }) =>
    runs.map(({ status, created_at = '', credits_burned = CREDITS_OF_A_RUN }) => ({
      status,
      channel,
      preview: title,
      credits: credits_burned,
      created_at,
    })),
  );
  const since = Number.isFinite(hours) ? timeIn(-hours) : '';
  return [...ready, ...made]
    .filter(({ created_at }) => created_at >= since)
    .map((run) => ({ ...run, ...staff(agent) }));
}
