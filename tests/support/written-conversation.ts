import type { ChatMessage } from '../../app/src/shared/records/chat.ts';
import { readyConversations } from '../../practice-platform/conversations/ready-conversations.ts';
import type { PracticeApp } from './practice-app.ts';

type App = Pick<PracticeApp, 'page' | 'platform' | 'mainView'>;

/** Opens a conversation that holds just these messages. A string is a reply of the agent. */
export async function openWritten({ page, platform, mainView }: App, written: (string | ChatMessage)[]) {
  const { agentId, conversationId } = readyConversations.hebrew;
  const messages = written.map((message, at) => ({
    id: `written-${at}`,
    ...(typeof message === 'string' ? { role: 'assistant', content: message } : message),
  }));
  await mainView();
  platform.answer(`GET /api/agents/${agentId}/conversations/${conversationId}/messages`, {
    body: { messages },
  });
  await page.locator(`#agent-list [data-agent="${agentId}"]`).click();
  await page.locator('[data-message-id="written-0"]').waitFor();
}

/** Messages with every kind of content that a message can have. */
export const everyKindOfText: (string | ChatMessage)[] = [
  {
    role: 'user',
    content: 'How did the week go?\n\n📄 Attached file ("orders.csv") - the content:\nday,orders\nFriday,22',
  },
  {
    role: 'assistant',
    content: [
      '## The week in short',
      '',
      'It was the **best week** since March: *rye* sold out twice, and ~~40~~ 67 orders came through [the order page](https://bakery.example/order). The figures are from `orders.csv`.',
      '',
      '| Day | Orders | Income | Change |',
      '|---|---|---|---|',
      '| Friday | 22 | 1,310 | -4% |',
      '| Saturday | **31** | 1,975 | +18% |',
      '',
      '1. Call the mill about the flour, and ask whether the larger sacks can come on Thursdays, so that the weekend is covered.',
      '   - Ask for Dana',
      '2. Send the two open invoices.',
      '',
      '> Best challah in town.',
      '',
      '```js',
      'const total = orders.reduce((sum, order) => sum + order.price, 0);',
      '```',
    ].join('\n'),
    delivery_acceptance: { state: 'accepted' },
    execution_routing: { recorded: true, profile: 'team', delegations_count: 2 },
  },
  { role: 'user', content: 'ואיך מריצים את זה?' },
  'מריצים `npm run report -- --week 12` בתיקייה של הפרויקט.\n\n- הקובץ נשמר בשם report.pdf\n- This line is all in English.',
];
