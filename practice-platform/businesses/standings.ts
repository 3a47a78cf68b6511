// Progress of each business, and further businesses for special cases: one without any data, one that can't be read.
import type { BusinessStanding } from '../../app/src/shared/records/business.ts';
import { fewSentences } from '../agents/few-sentences.ts';
import type { ConversationStore } from '../conversations/conversation-store.ts';
import { takeAnswer } from '../scenes/decisions.ts';
import { timeIn, type Routes } from '../server/routes.ts';
import type { Needs } from '../waiting/needs.ts';
import type { Waiting } from '../waiting/waiting.ts';
import type { Business, Businesses } from './businesses.ts';

/** Goals and figures of each business, as the platform reports them. */
const counts = (): Record<string, Partial<BusinessStanding>> => ({
  'business-bakery': {
    app_ids: ['app-orders'],
    goals: [
      { title: 'Fifty more regular customers', current: 20, target: 50, due: timeIn(60 * 24).slice(0, 10) },
      { title: 'Lower the cost of supplies', progress: 15 },
    ],
    numbers: {
      numbers: [
        { key: 'visits', now: 1284, before: 1390 },
        { key: 'paid', now: 18_420, before: 16_100, unit: 'ILS' },
        { key: 'new_records', now: 63, before: 51, table: 'Orders' },
        { key: 'waiting_for_answer', now: 4, before: 12 },
        { key: 'people_wrote', now: 37, before: 8 },
        { key: 'waiting_for_owner', now: 3, before: 1 },
        { key: 'calls', now: 0, before: 0 },
      ],
    },
  },
  'business-garden': {
    numbers: { numbers: [{ key: 'mail_received', now: 14, before: 11 }], missing: ['no_linked_app'] },
  },
  'business-flats': { unread: true },
});

export function standingRoutes({ ownBusinesses }: Businesses, waiting: Waiting): Routes {
  function standingOf({ id, name, agents, file }: Business): BusinessStanding {
    const counted = counts()[id];
    if (counted?.unread) return { id, name, unread: true };
    const lead = agents.find(({ isManager }) => isManager);
    return { id, name, ...file, ...counted, lead: lead && { id: lead.id, name: lead.name } };
  }
  return {
    'GET /api/agents/businesses/overview': (call) => ({
      body: {
        businesses: ownBusinesses(call).map(standingOf),
        waiting: waiting.inAllBusinesses(call).waiting,
      },
    }),
  };
}

/**
 * Adds further businesses. Also adds a question and two approvals that wait for the owner in the garden business, and
 * returns their ids.
 */
export function addOtherBusinesses(
  owner: string,
  businesses: Businesses,
  store: ConversationStore,
  waiting: Waiting,
  needs: Needs,
) {
  const file = () => ({ about: '', review: {}, matters: [] });
  const lead = { id: 'agent-eli', name: 'Eli', role: 'Team lead', script: fewSentences, isManager: true };
  businesses.add({ id: 'business-flats', name: 'דירות נופש בגליל', owner, agents: [lead], file: file() });
  businesses.add({ id: 'business-pottery', name: 'Pottery Workshop', owner, agents: [], file: file() });

  /** Finds a conversation from an earlier start of the platform, which stays as the owner left it. */
  const keptOne = (agentId: string, task: string) =>
    store.of(agentId).find(({ messages }) => messages[0]?.content === task);
  const conversationOf = (agentId: string, task: string) =>
    keptOne(agentId, task) ?? store.add(agentId, task, [{ role: 'user', content: task }]);
  const approval = (task: string, text: string, more: object) =>
    waiting.addWaiting({
      type: 'approval',
      agentId: 'agent-adam',
      conversationId: conversationOf('agent-adam', task).id,
      text,
      more: { ...more },
    });

  const task = 'Plan the Cohens’ garden';
  const wasAsked = keptOne('agent-sofia', task) !== undefined;
  const conversation = conversationOf('agent-sofia', task);
  const options = [{ label: 'Tuesday morning' }, { label: 'Thursday afternoon' }];
  const question = { question: 'When should we visit the Cohens’ garden?', options, then: takeAnswer };
  if (!wasAsked) needs.raiseQuestion(question, { conversation, runId: '' });
  return {
    question: { conversationId: conversation.id },
    order: approval('Order the olive trees', 'Order 12 olive trees — for the Cohens’ garden', {
      detail: 'Send order #4471 to green_valley@nursery.example: 12 * 180 = 2,160.',
      created_at: timeIn(-4),
    }),
    old: approval('Advertise for spring', 'Publish the spring ad', { created_at: timeIn(-15 * 24) }),
  };
}
