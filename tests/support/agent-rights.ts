import type { Journey } from './journey.ts';
import { openScreen, openTab, press } from './screens.ts';

/**
 * Changes what agents may do, and which of them may use two connections. Resolves with a function that saves all of it.
 */
export async function changeRights(app: Journey) {
  const box = await openScreen(app, 'agent_perms');
  const cell = (row: string, agent: string) =>
    box.locator(`[data-row="${row}"] [data-agent=agent-${agent}]:visible`).click();
  await cell('payments', 'ben');
  await openTab(app, 'conns');
  await cell('connection-calendar', 'clara');
  await cell('connection-photos', 'iris');
  return () => press(app, 'Save changes');
}
