// What an owner does in the Business Brain, for its journeys.
import { carried } from './composer.ts';
import type { Journey } from './journey.ts';
import { openTab, press } from './screens.ts';

export const DIALOG = 'dialog:modal';
export const SHEET = '.sheet-cover dialog';

export const card = ({ page }: Pick<Journey, 'page'>, name: string) =>
  page.locator('.brain-card', { has: page.getByText(name, { exact: true }) });

export async function openNotebook(app: Journey, name: string, tab?: string) {
  await card(app, name).locator('.ns-card').click();
  await app.text('.brain-notebook-head h2').toBe(name);
  if (tab) await openTab(app, tab);
}

export const choose = ({ page }: Journey, entry: string) =>
  page.getByRole('menuitem', { name: entry }).click();

export async function answerWith(app: Journey, text: string) {
  await app.page.locator(`${DIALOG} input`).fill(text);
  await press(app, 'Save', DIALOG);
}

export async function dropInto(app: Journey, files: { name: string; bytes?: number }[]) {
  await app.page.dispatchEvent('.brain-drop:visible', 'drop', { dataTransfer: await carried(app, files) });
}
