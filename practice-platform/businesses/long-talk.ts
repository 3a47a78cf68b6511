// A conversation of 120 messages, including tables, lists, files, pictures and notices.
import type { Conversation, Message } from '../conversations/conversation-store.ts';
import { timeIn } from '../server/routes.ts';

const requests = [
  'How many students came back this week?',
  'Which course has the most questions?',
  'Write a short answer to the new reviews.',
  'Who hasn’t opened the first lesson yet?',
  'Make a poster for the open house.',
];
const answers = [
  '**42 students** came back, 6 more than last week.\n\n| Course | Came back | Last week |\n|---|---|---|\n| Photography | 19 | 15 |\n| Bookkeeping | 14 | 14 |\n| Spanish | 9 | 7 |',
  'Photography, by far:\n\n1. Which camera do I need?\n2. Can I use my phone?\n3. Where do I upload my pictures?\n\nI could add these to the first lesson.',
  'I answered all four. The full list is in [Weekly report.docx](/api/agents/files/documents/Weekly%20report.docx).',
  'Seven people. I wrote to each of them, and `Lena` has started since.',
  'Here it is:\n\n[Open house](/api/uploads/core/post-2.png)',
];

export function longTalk(): Conversation {
  const at = (index: number) => timeIn(-72 + index / 60);
  const message = (index: number, more: Partial<Message>): Message => ({
    id: `school-talk-${index}`,
    role: 'assistant',
    content: '',
    status: 'completed',
    metadata: {},
    created_at: at(index),
    ...more,
  });
  const messages = Array.from({ length: 40 }, (_, turn) => [
    message(turn * 3, { role: 'user', content: requests[turn % requests.length]! }),
    message(turn * 3 + 1, { content: 'Looking at the numbers', metadata: { not_completion: true } }),
    message(turn * 3 + 2, { content: answers[turn % answers.length]! }),
  ]).flat();
  return {
    id: 'conversation-school-talk',
    agent_id: 'agent-school-10',
    title: 'How are our students doing?',
    messages,
    created_at: at(0),
    updated_at: at(120),
  };
}
