// The screens have their walk; here it is the panels, the agents beside them and the settings.
import { expect, test } from 'vitest';
import type { DestinationId } from '../../app/src/renderer/shared/destination-ids.ts';
import { sharedApp } from '../support/journey.ts';
import { namesakes } from '../support/namesakes.ts';
import { openPanel } from '../support/work-panels.ts';

const panels: DestinationId[] = [
  'btn-inbox',
  'btn-tasks',
  'btn-triggers',
  'btn-flows',
  'btn-skills',
  'btn-goals',
  'btn-all-businesses',
  'btn-business-overview',
  'btn-truth',
  'btn-activity',
  'btn-credits',
  'btn-budgets',
  'btn-screens',
  'btn-mailbox',
  'btn-switching',
  'btn-apps',
  'btn-hierarchy',
  'btn-agent-archive',
  'btn-connections',
  'btn-vault',
  'btn-permissions',
  'btn-open-updates',
  'btn-settings',
];

test('no two rows of a panel have a button of one name', { timeout: 120_000 }, async () => {
  const app = await sharedApp();
  const findings: string[] = [];
  for (const id of panels) {
    const panel = await openPanel(app, id);
    const hasRead = async () =>
      (await panel.innerText()).trim() !== '' && !(await panel.locator('.load-note:visible').count());
    await expect.poll(hasRead).toBe(true);
    findings.push(...(await app.page.evaluate(namesakes, '#view-main')).map((what) => `${id}: ${what}`));
  }
  expect(findings).toEqual([]);
});
