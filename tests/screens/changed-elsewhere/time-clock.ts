import type { Journey } from '../../support/journey.ts';
import { openScreen, press } from '../../support/screens.ts';
import { elsewhere, type Area } from './area.ts';

const BASE = '/api/time-clock';

async function firstEmployee(app: Journey) {
  const { employees } = await elsewhere(app, 'GET', `${BASE}/employees?status=all`);
  return employees[0] as { id: string; name: string };
}
const raise = async (app: Journey) =>
  elsewhere(app, 'PATCH', `${BASE}/employees/${(await firstEmployee(app)).id}`, { hourly_rate_cents: 7100 });

export const timeClock: Area = {
  places: [
    {
      name: 'an employee’s phone number, and a raise',
      sends: `PATCH ${BASE}/employees/{employee}`,
      async open(app) {
        const box = await openScreen(app, 'timeclock', '/time-clock/employees');
        await box
          .locator('tbody tr button', { hasText: (await firstEmployee(app)).name })
          .first()
          .click();
        await app.page.getByRole('dialog').getByLabel('Phone').fill('+972501234567');
      },
      change: raise,
      press: (app) => press(app, 'Save', 'dialog[open]'),
      holds: { read: firstEmployee, both: { phone: '+972501234567', hourly_rate_cents: 7100 } },
    },
    {
      name: 'a month that is approved and locked',
      sends: `POST ${BASE}/periods/{period}/lock`,
      async open(app) {
        const box = await openScreen(app, 'timeclock', '/time-clock/timesheets');
        await press(app, 'Previous month');
        await box.locator('tbody tr').first().waitFor();
      },
      change: raise,
      press: (app) => press(app, 'Approve and lock month'),
    },
  ],
  apart: {
    new: [
      ...[`POST ${BASE}/employees`, `POST ${BASE}/absences`, `POST ${BASE}/sites`, `POST ${BASE}/entries`],
    ],
    own: [
      `POST ${BASE}/employees/{employee}/link`,
      `POST ${BASE}/periods/{period}/unlock`,
      `POST ${BASE}/reminders/whatsapp/prepare`,
    ],
  },
};
