// Views and dialogs of the time clock. A change of language reloads the screen, so each is opened again.
import type { Scene } from '../support/scene.ts';
import { openScreen } from '../support/screens.ts';

const at = (name: string, path: string, ...clicks: string[]): Scene => ({
  name: `time-clock-${name}`,
  prepare: (app) => openScreen(app, 'timeclock'),
  async atEachSize(app) {
    const box = await openScreen(app, 'timeclock', path);
    await box.locator('.web-placeholder').first().waitFor({ state: 'detached' });
    for (const selector of clicks) await app.page.locator(selector).filter({ visible: true }).first().click();
    await app.page.waitForTimeout(300);
  },
});

const ROW = '#embed-host :is(tbody .web-link, .web-row)';

export const scenes: Scene[] = [
  at('employees', '/time-clock/employees'),
  at('employee', '/time-clock/employees', ROW),
  at('timesheets', '/time-clock/timesheets'),
  at('month', '/time-clock/timesheets?employee=employee-4'),
  at('day', '/time-clock/timesheets?employee=employee-4', ROW),
  at('requests', '/time-clock/requests'),
  at('settings', '/time-clock/settings', '.tc-adjust > summary'),
];
