// What the bakery's team did in the last days, and earlier talks between its owner and the manager.
import type { Conversation, ConversationStore, NewMessage } from '../conversations/conversation-store.ts';
import { timeIn } from '../server/routes.ts';

const MANAGER = 'agent-maya';

interface Earlier {
  id: string;
  agent: string;
  title: string;
  hoursAgo: number;
  messages: [question: string, answer: string];
  made?: [title: string, url: string, kind?: string][];
}

const earlier: Earlier[] = [
  {
    id: 'core-week',
    agent: MANAGER,
    title: 'Plan the week',
    hoursAgo: 30,
    messages: ['What’s important this week?', 'The permit, the second oven, and **42 holiday orders**.'],
  },
  {
    id: 'core-menu',
    agent: 'agent-omar',
    title: 'A picture for the winter menu',
    hoursAgo: 52,
    messages: ['A picture for the winter menu', 'The picture is ready.'],
    made: [
      ['Winter menu.png', '/api/uploads/core/winter-2.png'],
      ['test-2.png', '/api/uploads/core/test-2.png'],
    ],
  },
  {
    id: 'core-opening',
    agent: 'agent-clara',
    title: 'A page with the opening hours',
    hoursAgo: 75,
    messages: ['A page with the opening hours', 'The page is online.'],
    made: [['Opening hours', '/practice/core/opening-hours', 'website']],
  },
  {
    id: 'core-suppliers',
    agent: 'agent-iris',
    title: 'Compare three suppliers',
    hoursAgo: 100,
    messages: ['Compare three suppliers', 'North mill is the cheapest.'],
    made: [['Orders.xlsx', '/api/agents/files/documents/Orders.xlsx']],
  },
];

export function addReadyWork(store: ConversationStore) {
  const known = new Set(store.all().map(({ id }) => id));
  const missing = earlier.filter(({ id }) => !known.has(id));
  if (missing.length) store.addEarlier(missing.map(conversationOf));
}

function conversationOf({ id, agent, title, hoursAgo, messages, made = [] }: Earlier): Conversation {
  const run_id = `${id}-run`;
  const [created_at, updated_at] = [timeIn(-hoursAgo), timeIn(-hoursAgo + 0.1)];
  const [question, answer] = messages;
  const message = (at: number, one: NewMessage) => ({
    id: `${id}-${at}`,
    status: 'completed',
    metadata: {},
    created_at: at === 1 ? created_at : updated_at,
    ...one,
  });
  return {
    id,
    agent_id: agent,
    title,
    outcome: 'done',
    ...(agent !== MANAGER && { handed_on_by: MANAGER, channel: 'agent_task' }),
    messages: [
      message(1, { role: 'user', content: question }),
      message(2, { role: 'assistant', content: answer, run_id }),
    ],
    runs: [
      {
        run_id,
        status: 'completed',
        created_at,
        finished_at: updated_at,
        trigger: question,
        events: [],
        tools: [],
      },
    ],
    artifacts: made.map(([name, url, kind = 'file']) => ({ title: name, url, kind, run_id, ts: updated_at })),
    created_at,
    updated_at,
  };
}
