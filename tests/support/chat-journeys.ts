// What the journeys of the chat and of its message box share.
import { expect } from 'vitest';
import { openAgent } from './chat.ts';
import { sharedApp, type Journey } from './journey.ts';

/** The text in the message box, to be compared with `toBe`. */
export const typedMessage = ({ page }: Journey) => expect.poll(() => page.locator('#input').inputValue());

/** Opens the chat with Ben, who has no conversation yet. */
export async function talkToBen(opening = sharedApp()) {
  const app = await opening;
  await openAgent(app, 'agent-ben');
  return app;
}
