// What an owner does in the chat, for journeys, pictures and the bench.
import type { PracticeApp } from './practice-app.ts';

type App = Pick<PracticeApp, 'page'>;

/** Resolves once the agent's newest conversation, its start cards or an approval card is on screen. */
export async function openAgent({ page }: App, agentId: string) {
  await page.locator(`#agent-list [data-agent="${agentId}"]`).click();
  await page.locator('#messages :is(.msg, .start, .approval-card):visible').first().waitFor();
}

export async function write({ page }: App, text: string) {
  await page.locator('#input').fill(text);
  await page.locator('#input').press('Enter');
}

/** Resolves once the newest message is a reply that the platform has stored, and the run is over. */
export async function answered({ page }: App) {
  await page.locator('#messages .msg.agent[data-message-id]:last-child').waitFor({ timeout: 30_000 });
  await page.locator('#btn-send:not(.stop)').waitFor();
}

/**
 * What the practice agent writes for messages such as "#slow": numbered pieces, so that a missing or doubled one shows.
 */
export const pieces = (last: number) =>
  Array.from({ length: last }, (_, index) => `Piece ${index + 1}. `).join('');

/** Loads all earlier messages of the open conversation. Those far out of sight leave the page again. */
export async function loadAllEarlier({ page }: App) {
  await page.locator('#messages').evaluate(async (pane) => {
    const control = pane.querySelector<HTMLElement>('.earlier-control')!;
    while (control.checkVisibility()) {
      pane.scrollTop = 0;
      control.click(); // ignored while older messages load, and necessary again if loading them failed
      await new Promise((resolve) => requestAnimationFrame(resolve));
    }
  });
}
