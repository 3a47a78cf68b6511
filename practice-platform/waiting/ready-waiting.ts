// A morning's worth of things that wait for the bakery's owner, each in a conversation of its own.
import type { QuestionNeed } from '../agents/script.ts';
import type { ConversationStore } from '../conversations/conversation-store.ts';
import { takeAnswer } from '../scenes/decisions.ts';
import { timeIn } from '../server/routes.ts';
import type { Needs } from './needs.ts';
import type { Waiting } from './waiting.ts';

const longSummary = Array.from(
  { length: 40 },
  (_, index) => `Week ${index + 1}: 200 kg of wheat flour and 50 kg of rye, delivered on Tuesday by seven.`,
)
  .join('\n')
  .slice(0, 3000);

/** Adds approvals that Ben asks for, each in a conversation of its own. */
export function addManyApprovals(store: ConversationStore, waiting: Waiting, count: number) {
  store.saveOnce(() => {
    for (let at = 1; at <= count; at++) {
      const text = `Pay bill ${at}`;
      const { id } = store.add('agent-ben', text, [{ role: 'user', content: text }]);
      waiting.addWaiting({ type: 'approval', agentId: 'agent-ben', conversationId: id, text });
    }
  });
}

/** Adds ready-made approvals, access requests and questions. Returns the conversations in which they wait. */
export function addReadyWaiting(store: ConversationStore, waiting: Waiting, needs: Needs) {
  /** Finds a conversation from an earlier start of the platform, even if the owner has renamed or answered it. */
  const keptOne = (agentId: string, task: string) =>
    store.of(agentId).findLast(({ title, messages }) => title === task || messages[0]?.content === task);

  const conversationOf = (agentId: string, task: string) =>
    keptOne(agentId, task) ?? store.add(agentId, task, [{ role: 'user', content: task }]);

  function approval(agentId: string, task: string, title: string, summary: string) {
    const conversationId = conversationOf(agentId, task).id;
    const more = { action: { tool: 'orders.send', _human: { title, summary } } };
    const id = waiting.addWaiting({ type: 'approval', agentId, conversationId, text: title, more });
    return { id, agentId, conversationId };
  }

  function question(agentId: string, task: string, asked: Omit<QuestionNeed, 'then'>) {
    const wasAsked = keptOne(agentId, task) !== undefined;
    const conversation = conversationOf(agentId, task);
    if (!wasAsked) needs.raiseQuestion({ ...asked, then: takeAnswer }, { conversation, runId: '' });
    return { agentId, conversationId: conversation.id };
  }

  function access(agentId: string, task: string, text: string, hoursAgo: number, more: object) {
    const conversationId = conversationOf(agentId, task).id;
    const fields = { created_at: timeIn(-hoursAgo), ...more };
    const id = waiting.addWaiting({ type: 'access', agentId, conversationId, text, more: fields });
    return { id, agentId, conversationId };
  }

  return {
    old: access('agent-omar', 'Keep our recipes in order', 'Notes', 15 * 24, {
      target: 'composio_notes',
      reason: 'To copy the recipes.',
      reconnect_required: true,
    }),
    calendar: [
      access('agent-noa', 'לקבוע מועדי איסוף', 'Calendar', 1, { reason: 'כדי לקבוע מועדי איסוף ללקוחות.' }),
      access('agent-ben', 'Note when bills are due', 'Calendar', 2, {
        reason: 'To add due dates for bills.',
      }),
      access('agent-iris', 'Plan the deliveries', 'Calendar', 3, { agent_name: 'agt_3f9a2c71' }),
    ] as const,
    bill: approval(
      'agent-ben',
      'Pay the open bills',
      'Pay the Valley mill 1,240',
      'Invoice 2291, due on Friday.',
    ),
    order: approval(
      'agent-iris',
      'Order flour for the year',
      'Send the standing order for flour',
      longSummary,
    ),
    sign: question('agent-omar', 'Make a sign', {
      question: 'What should the window sign say this week?',
    }),
    mission: question('agent-maya', 'Prepare the street fair', {
      bottom_line: 'Which stall should we book for the street fair?',
      question: 'Three stalls are still available. Booking closes tomorrow.',
      team_mission: true,
      asking_agent_name: 'Clara',
      options: [
        { label: 'By the fountain', description: 'The most foot traffic, at twice the price.' },
        { label: 'At the entrance' },
        { label: 'Across from the bakery', description: 'Fresh trays in a minute.', recommended: true },
      ],
    }),
  };
}
