// What an owner does with the panes of the main view, for journeys, pictures and the bench.
import { readyConversations } from '../../practice-platform/conversations/ready-conversations.ts';
import { openAgent } from './chat.ts';
import type { PracticeApp } from './practice-app.ts';

type App = Pick<PracticeApp, 'page'>;

export const widthOf = async ({ page }: App, selector: string) =>
  Math.round((await page.locator(selector).boundingBox())?.width ?? 0);

/** Presses the middle of the grip between two panes and moves it. The returned function lets go. */
export async function holdGrip({ page }: App, selector: string, right: number, down = 0) {
  const box = await page.locator(selector).boundingBox();
  if (!box) throw new Error(`${selector} is not on screen`);
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + right, y + down, { steps: 4 });
  return () => page.mouse.up();
}

export async function dragGrip(...how: Parameters<typeof holdGrip>) {
  const letGo = await holdGrip(...how);
  await letGo();
}

export async function openSidePane({ page }: App) {
  await page.locator('#btn-artifacts').click();
  await page.locator('#side-pane').waitFor();
}

/** Opens Omar's newest conversation, with his older one beside it. */
export async function openBoth(app: App) {
  await openAgent(app, readyConversations.of120.agentId);
  await app.page.keyboard.press('Control+Backslash');
  await app.page.locator('#split-messages .msg').first().waitFor();
}

export async function speak({ page }: App, language: string) {
  await page.locator('#lang-select').selectOption(language, { force: true });
  await page.locator(`html[lang=${language}]`).waitFor();
}
