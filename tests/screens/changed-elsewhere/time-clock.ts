import type { Journey } from '../../support/journey.ts';
import { openScreen, press } from '../../support/screens.ts';
import { elsewhere, nowAnswers, type Area } from './area.ts';

const BASE = '/api/time-clock';

async function firstEmployee(app: Journey) {
  const { employees } = await elsewhere(app, 'GET', `${BASE}/employees?status=all`);
  return employees[0] as { id: string; name: string };
}
const raise = async (app: Journey) =>
  elsewhere(app, 'PATCH', `${BASE}/employees/${(await firstEmployee(app)).id}`, { hourly_rate_cents: 7100 });

/** Opens a day of Lena's and changes its break. */
async function openDay(app: Journey) {
  await app.page.setViewportSize({ width: 1440, height: 900 });
  const box = await openScreen(app, 'timeclock', '/time-clock/timesheets');
  await press(app, 'Previous month');
  await box.locator('tbody tr', { hasText: 'Lena Fischer' }).click();
  await box.getByRole('columnheader', { name: 'Out' }).waitFor();
  await box.locator('tbody tr', { hasText: '9:' }).first().click();
  await app.page.getByLabel('Reason').fill('Agreed');
}
async function workLonger(app: Journey) {
  const day = new Date(new Date().toLocaleDateString('sv', { timeZone: 'Asia/Jerusalem' })); // where the employees are
  day.setUTCDate(0);
  const month = day.toISOString().slice(0, 7);
  const { employees } = await elsewhere(app, 'GET', `${BASE}/report?period=${month}&employee_id=employee-5`);
  const entries = employees[0].days.flatMap((one: any) => one.entries ?? []).filter((one: any) => one.end_at);
  for (const { id, end_at } of entries) {
    const later = new Date(Date.parse(end_at) + 600_000).toISOString();
    await elsewhere(app, 'PATCH', `${BASE}/entries/${id}`, { end_at: later, reason: 'Stayed' });
  }
}

async function openRequest(app: Journey, text: string) {
  const box = await openScreen(app, 'timeclock', '/time-clock/requests');
  await box.getByText(text).first().waitFor();
}
const approve = ({ page }: Journey, text: string) =>
  page
    .locator('#embed-host :is(tr, .web-row, li)', { hasText: text })
    .first()
    .getByRole('button', { name: 'Approve' })
    .click();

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
    {
      name: 'the shifts of a day, and a later end',
      sends: `PATCH ${BASE}/entries/{entry}`,
      async open(app) {
        await openDay(app);
        await app.page.getByLabel('Break').first().fill('25');
      },
      change: workLonger,
      press: (app) => press(app, 'Save', 'dialog[open]'),
    },
    {
      name: 'a shift that is removed, and its later end',
      sends: `POST ${BASE}/entries/{entry}/void`,
      open: openDay,
      change: workLonger,
      async press(app) {
        await press(app, 'Remove shift', 'dialog[open]');
        await press(app, 'Save', 'dialog[open]');
      },
    },
    {
      name: 'an open shift that was closed on the phone',
      sends: `POST ${BASE}/employees/{employee}/clock`,
      async open(app) {
        const box = await openScreen(app, 'timeclock');
        await box.locator('[data-list=missing]').click();
        await press(app, 'Clock out');
        const field = app.page.getByLabel('Clock-out time');
        const since = (await field.getAttribute('min'))!;
        await field.fill(`${since.slice(0, 10)}T23:50`);
      },
      async change(app) {
        const { missing_out } = await elsewhere(app, 'GET', `${BASE}/overview`);
        for (const { employee_id, since } of missing_out) {
          const at = new Date(Date.parse(since) + 3600_000).toISOString();
          await elsewhere(app, 'POST', `${BASE}/employees/${employee_id}/clock`, { action: 'out', at });
        }
      },
      press: (app) => press(app, 'Clock out', 'dialog[open]'),
      isGone: true,
    },
    {
      name: 'a leave that was decided on the phone',
      sends: `POST ${BASE}/absences/{absence}/decide`,
      open: (app) => openRequest(app, 'A week with my parents'),
      change: (app) => elsewhere(app, 'POST', `${BASE}/absences/absence-1/decide`, { decision: 'reject' }),
      press: (app) => approve(app, 'A week with my parents'),
      isGone: true,
    },
    {
      name: 'a time fix, and its other times',
      sends: `POST ${BASE}/corrections/{correction}/decide`,
      open: (app) => openRequest(app, 'Forgot to clock out'),
      change: (app) =>
        nowAnswers(app, `${BASE}/requests`, ({ corrections }) => (corrections[0].end_time = '19:30')),
      press: (app) => approve(app, 'Forgot to clock out'),
    },
    {
      name: 'a place’s radius, and its new address',
      sends: `PATCH ${BASE}/sites/{site}`,
      async open(app) {
        const box = await openScreen(app, 'timeclock', '/time-clock/settings');
        await box.getByText('Market stall').click();
        await app.page.getByLabel('Radius (meters)').fill('155');
      },
      async change(app) {
        const { sites } = await elsewhere(app, 'GET', `${BASE}/sites`);
        await elsewhere(app, 'PATCH', `${BASE}/sites/site-2`, { ...sites[1], address: 'Agrippas 3' });
      },
      press: (app) => press(app, 'Save', 'dialog[open]'),
      holds: {
        read: async (app) => (await elsewhere(app, 'GET', `${BASE}/sites`)).sites[1],
        both: { radius_m: 155, address: 'Agrippas 3' },
      },
    },
    {
      name: 'the settings, and other grace minutes',
      sends: `PUT ${BASE}/settings`,
      async open(app) {
        const box = await openScreen(app, 'timeclock', '/time-clock/settings');
        await box.getByLabel('Business name').fill('Levi Bakery');
      },
      async change(app) {
        const settings = await elsewhere(app, 'GET', `${BASE}/settings`);
        await elsewhere(app, 'PUT', `${BASE}/settings`, { ...settings, late_grace_minutes: 25 });
      },
      press: (app) => press(app, 'Save'),
      holds: {
        read: (app) => elsewhere(app, 'GET', `${BASE}/settings`),
        both: { business_name: 'Levi Bakery', late_grace_minutes: 25 },
      },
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
