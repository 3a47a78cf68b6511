// The conversations that the agents Omar, Clara and Noa have at the start. All other agents start without any.
import type { ActivityLogRun } from '../../app/src/shared/records/chat.ts';
import { timeAt } from '../server/routes.ts';
import type { Conversation, NewMessage } from './conversation-store.ts';

/**
 * Messages have the ids `<conversationId>-1`, `-2`, …; in long conversations they begin with "Question 1", "Answer 2",
 * …
 */
export const readyConversations = {
  /** Omar's newest conversation: exactly 120 messages. */
  of120: { agentId: 'agent-omar', conversationId: 'conversation-120', title: 'The spring campaign' },
  /** Clara's only conversation. */
  of600: { agentId: 'agent-clara', conversationId: 'conversation-600', title: 'A year of orders' },
  /** Noa's only conversation, with English code in a reply. */
  hebrew: { agentId: 'agent-noa', conversationId: 'conversation-hebrew', title: 'הזמנות לחג' },
  /** Omar's older conversation: 151 messages, of which the last replaces the one before. Its newest run was blocked. */
  superseded: {
    agentId: 'agent-omar',
    conversationId: 'conversation-superseded',
    title: 'Prices for the café',
  },
};

type Ready = (typeof readyConversations)['of120'];

export function conversationsAtStart(): Conversation[] {
  const { of120, of600, hebrew, superseded } = readyConversations;
  const note: NewMessage = {
    role: 'assistant',
    content: 'Still comparing the prices.',
    metadata: { not_completion: true },
  };
  return [
    conversation(hebrew, '2026-03-12', inHebrew),
    conversation(of120, '2026-03-10', exchange(120)),
    conversation(of600, '2026-03-05', exchange(600)),
    { ...conversation(superseded, '2026-02-20', exchange(150).toSpliced(-1, 0, note)), runs: [blockedRun] },
  ];
}

const blockedRun: ActivityLogRun = {
  run_id: 'ready-run-blocked',
  status: 'blocked',
  created_at: '2026-02-20T10:00:00',
  credits_burned: 12,
  trigger: 'Put the new café prices on the website.',
  tools: [
    { tool: 'sheets.read', status: 'ok', detail: { sheet: 'Café prices', rows: 34 } },
    { tool: 'website.publish', status: 'ok', inner_status: 'refused', detail: { page: '/menu' } },
  ],
  error: 'The website connection isn’t shared with Omar.',
  reply: '## Prices\nThe new prices are **ready**, but I couldn’t publish them.',
  events: [],
};

const minutesAfter = (day: string, minutes: number) => timeAt(Date.parse(`${day}T07:00Z`) + minutes * 60_000);

function conversation(
  { agentId, conversationId, title }: Ready,
  day: string,
  written: NewMessage[],
): Conversation {
  const timeOf = (index: number) => minutesAfter(day, index);
  return {
    id: conversationId,
    agent_id: agentId,
    title,
    messages: written.map((message, index) => ({
      id: `${conversationId}-${index + 1}`,
      status: 'completed',
      metadata: {},
      created_at: timeOf(index),
      ...message,
    })),
    created_at: timeOf(0),
    updated_at: timeOf(written.length - 1),
  };
}

/** Messages over several months, to pass to the practice platform's `addConversation`. */
export const yearsOfTalk = (count: number): NewMessage[] =>
  exchange(count).map((message, index) => ({
    ...message,
    created_at: minutesAfter('2025-01-01', index * 60),
  }));

/** Questions and answers in turn. All long conversations have the same last ones, to compare how fast they open. */
function exchange(count: number): NewMessage[] {
  return Array.from({ length: count }, (_, index): NewMessage => {
    const [question, answer] = turns[Math.floor(index / 2) % turns.length] ?? [];
    return index % 2
      ? {
          role: 'assistant',
          run_id: `ready-run-${index + 1}`,
          ...answer,
          content: `Answer ${index + 1}: ${answer?.content}`,
        }
      : { role: 'user', content: `Question ${index + 1}: ${question}` };
  });
}

const turns: [question: string, answer: Omit<NewMessage, 'role'>][] = [
  [
    'How did yesterday go?',
    { content: 'It was a good day. We took **31 orders**, and the rye bread sold out before noon.' },
  ],
  [
    'What should I do first today?',
    {
      content:
        'Three things:\n\n1. Call the mill about the flour.\n2. Send the two open invoices.\n3. Confirm the cake for *Saturday*.',
    },
  ],
  [
    'Give me a line for the website that shows our hours.',
    {
      content:
        'Paste this where you want the hours to appear:\n\n```html\n<p class="hours">Open daily, 7:00 to 18:00</p>\n```\n\nThe `hours` class is already styled.',
    },
  ],
  [
    'Please draft the newsletter.',
    {
      content:
        'The draft is ready. It opens with the new sourdough and links to [the order page](https://bakery.example/order).',
      delivery_acceptance: { state: 'accepted', task_id: 'task-newsletter' },
      execution_routing: {
        recorded: true,
        profile: 'team',
        delegations_count: 2,
        completed_delegations_count: 2,
      },
    },
  ],
  [
    'Show me the last three days.',
    {
      content:
        'Saturday was the best.\n\n| Day | Orders | Income |\n|---|---|---|\n| Thursday | 14 | 820 |\n| Friday | 22 | 1,310 |\n| Saturday | 31 | 1,975 |',
    },
  ],
];

const inHebrew: NewMessage[] = [
  { role: 'user', content: 'כמה הזמנות יש לנו לחג?' },
  {
    role: 'assistant',
    content:
      'יש **42 הזמנות** לחג:\n\n- 25 חלות\n- 12 עוגות דבש\n- 5 מגשי אירוח\n\n| יום | הזמנות |\n|---|---|\n| חמישי | 18 |\n| שישי | 24 |',
  },
  { role: 'user', content: 'איך מחשבים את הסכום מתוך orders.csv?' },
  {
    role: 'assistant',
    content:
      'הפונקציה `total` מחברת את כל השורות:\n\n```js\nconst total = (orders) => orders.reduce((sum, order) => sum + order.price, 0);\n```\n\nThe result is in shekels, including VAT.\nהסכום לחג הוא 3,180 ש״ח.',
  },
];
