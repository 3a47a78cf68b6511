// How soon the command palette appears for an owner of many agents, with a long conversation on screen.
import { readyConversations } from '../../practice-platform/conversations/ready-conversations.ts';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { openAgent } from '../support/chat.ts';
import { median, type Figure } from '../support/figure.ts';
import { framesAfterShortcut } from '../support/frames.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';

export async function measure(): Promise<Figure[]> {
  const platform = await startPracticePlatform();
  const { agentId } = readyConversations.of120;
  const agents = Array.from({ length: 80 }, (_, index) => ({
    agent: { id: index ? `agent-${index}` : agentId, name: `Agent ${index}`, role: 'sales' },
  }));
  const businesses = ['bakery', 'garden', 'third', 'fourth', 'fifth'].map((name) => ({
    id: `business-${name}`,
    name,
  }));
  platform.answer('GET /api/agents/operations', { body: { agents } });
  platform.answer('GET /api/agents/businesses', { body: { businesses } });
  const app = await startPracticeApp({ platform });
  try {
    await openAgent(app, agentId);
    const openings = [];
    for (let round = 0; round < 11; round++) openings.push(await framesUntilPainted(app));
    const name = 'Ctrl+K until the palette is painted, 80 agents and 5 businesses';
    return [{ name, unit: 'frames', value: median(openings), mark: { atMost: 2 } }];
  } finally {
    await app.stop();
    await platform.stop();
  }
}

/** From the key to the end of the first frame that shows the palette. */
async function framesUntilPainted({ page }: PracticeApp) {
  const frames = await framesAfterShortcut(page, 'k');
  await page.locator('.palette-row', { hasText: 'fifth' }).waitFor({ state: 'attached' });
  await page.keyboard.press('Escape');
  await page.locator('.command-palette').waitFor({ state: 'detached' });
  return frames;
}
