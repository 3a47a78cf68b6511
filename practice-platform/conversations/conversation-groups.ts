// The owner's groups of conversations, and an agent with enough conversations to need them.
import type { ConversationGroup } from '../../app/src/shared/records/agent.ts';
import type { Businesses } from '../businesses/businesses.ts';
import { perBusiness } from '../businesses/collection.ts';
import { asText, Refusal, timeIn, type Routes } from '../server/routes.ts';
import type { Conversation } from './conversation-store.ts';

/** Sofia has 40 conversations, `conversation-garden-1` (the newest) to `-40`. Other businesses start without groups. */
export const readyGroups = {
  businessId: 'business-garden',
  agentId: 'agent-sofia',
  groups: [
    { id: 'g_visits', name: 'Site visits' },
    { id: 'g_quotes', name: 'Quotes' },
    { id: 'g_orders', name: 'Plant orders' },
    { id: 'g_upkeep', name: 'תחזוקה' },
    { id: 'g_invoices', name: 'Invoices' },
  ],
};

export function conversationGroupRoutes(businesses: Businesses): Routes {
  const savedOf = perBusiness(businesses, ({ id }): { groups: ConversationGroup[] } => ({
    groups: id === readyGroups.businessId ? readyGroups.groups : [],
  }));
  return {
    'GET /api/agents/sidebar-groups': (call) => ({ body: savedOf(call) }),
    'PUT /api/agents/sidebar-groups': (call) => {
      const { groups } = call.body;
      if (!Array.isArray(groups)) throw new Refusal(422, 'Groups come as a list');
      savedOf(call).groups = groups.map((group) => ({ id: asText(group?.id), name: asText(group?.name) }));
      return { body: savedOf(call) };
    },
  };
}

const customers = [
  'the Cohens',
  'Hotel Carmel',
  'Mrs Amar',
  'the school',
  'Café Rimon',
  'Dr Weiss',
  'the Parks',
  'Villa Oren',
];
const subjects = ['Visit to', 'Quote for', 'Olive trees for', 'Pruning for', 'Invoice to'];

/** Differences between the newest conversations, so that the app's list of conversations shows every kind of row. */
const particulars: Partial<Conversation>[] = [
  {},
  { pinned: true, outcome: 'waiting' },
  { unread: true, channel: 'whatsapp' },
  { title: 'השקיה בגינה של משפחת לוי' },
  { outcome: 'failed' },
  { unread: true, channel: 'email' },
  { title: '', group: '', outcome: '' },
  { group: '' },
];

export function groupedConversationsAtStart(): Conversation[] {
  const { agentId, groups } = readyGroups;
  return Array.from({ length: 40 }, (_, index): Conversation => {
    const id = `conversation-garden-${index + 1}`;
    const customer = customers[index % customers.length];
    const title = `${subjects[index % subjects.length]} ${customer}`;
    const created_at = timeIn(-index * 7 - 1);
    const stored = { status: 'completed', metadata: {}, created_at };
    return {
      id,
      agent_id: agentId,
      title,
      group: groups[index % groups.length]?.id,
      outcome: 'done',
      messages: [
        { ...stored, id: `${id}-1`, role: 'user', content: `Please take care of this: ${title}.` },
        {
          ...stored,
          id: `${id}-2`,
          role: 'assistant',
          content: `I wrote to ${customer} and filed it as job ${101 + index}.`,
        },
      ],
      created_at,
      updated_at: created_at,
      ...particulars[index],
    };
  });
}
