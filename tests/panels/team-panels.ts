// What an owner does in the panels of tasks, mail and reporting lines, for journeys, pictures and the bench.
import type { PracticeApp } from '../support/practice-app.ts';

type App = Pick<PracticeApp, 'page'>;

export const rowOf = ({ page }: App, hasText: string) => page.locator('#workspace .panel-row', { hasText });

export const mailRow = ({ page }: App, id: string) => page.locator(`.mail-row[data-id="${id}"]`);

export const nodeOf = ({ page }: App, name: string) => page.locator(`.org-node[data-id="agent-${name}"]`);

export const chooseTab = ({ page }: App, name: string) =>
  page.locator('#workspace').getByRole('tab', { name }).click();

/** Gives the team a third level: Maya leads Ben, who now leads Iris and Omar. Also pauses Omar. */
export async function deepenTeam({ qv2 }: Pick<PracticeApp, 'qv2'>) {
  await qv2.setAgentManager('agent-iris', 'agent-ben');
  await qv2.setAgentManager('agent-omar', 'agent-ben');
  await qv2.updateAgent('agent-omar', { status: 'paused', role: 'מנהל סושיאל' });
}
