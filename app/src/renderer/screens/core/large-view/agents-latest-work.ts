// The latest work of an agent that has no part in the current request.
import { newCard, type Card } from '../board/card.ts';
import type { Mission } from '../board/mission.ts';
import type { AgentRun, Calls, Handoff } from '../routes.ts';
import type { Member } from '../member.ts';

const OPEN = ['running', 'queued', 'pending', 'awaiting_approval', 'awaiting_user_input'];
const STATES: Record<string, string> = {
  completed: 'done',
  error: 'failed',
  blocked: 'failed',
  failed: 'failed',
  cancelled: 'cancelled',
};
export const WEEK_HOURS = 168;

export function latestWork(calls: Calls, mission: Mission) {
  /** The latest work by agent id, so that it shows at once the next time. */
  const last = new Map<string, Card>();

  async function read(member: Member): Promise<Card | undefined> {
    const runs = await calls.runs(member.id);
    const run = runs.find(({ status }) => OPEN.includes(status)) ?? runs[0];
    if (!run) return undefined;
    let card = last.get(member.id);
    if (card?.run !== run.id) {
      const handoff: Handoff = {
        id: `peek:${run.id}`,
        parentRun: '',
        run: run.id,
        who: member.id,
        agent: member.id,
        name: member.name,
        goal: await goalOf(member, run),
        state: '',
        status: '',
        conversation: run.conversation,
        at: Date.now(),
      };
      card = newCard(handoff);
      last.set(member.id, card);
    }
    card.status = run.status;
    card.state = STATES[run.status] ?? 'working';
    await mission.follow(card);
    return card;
  }

  /** The task that the agent was given, or the owner's last message in the run. */
  async function goalOf({ id }: Member, run: AgentRun): Promise<string> {
    const handoffs = await calls.handoffs(WEEK_HOURS, 300).catch(() => []);
    const handed = handoffs.find(
      (one) => one.run === run.id || (one.who === id && one.conversation === run.conversation),
    );
    if (handed) return handed.goal;
    if (!run.isOwners || !run.conversation) return '';
    const messages = await calls.messages(id, run.conversation, 20).catch(() => []);
    return (
      messages
        .findLast(({ role }) => role === 'user')
        ?.content.trim()
        .slice(0, 600) ?? ''
    );
  }

  return { of: (agentId: string) => last.get(agentId), read };
}
