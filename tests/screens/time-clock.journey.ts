import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { cancelChooser, saveAs } from '../support/chooser.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { becomeSecondOwner, leaveScreen, openScreen, press, returnToWindow } from '../support/screens.ts';

const dialog = (app: Journey) => app.page.locator('dialog[open]');
const sentence = (app: Journey) => app.text('dialog[open] [role=alert]');
const toast = (app: Journey) => app.texts('.ns-toast');
const inDialog = (app: Journey, name: string) => press(app, name, 'dialog[open]');
const rowOf = (app: Journey, text: string) => app.page.locator('#embed-host tbody tr', { hasText: text });
const placeOf = (app: Journey, name: string) =>
  app.page.locator('#embed-host nav').getByRole('link', { name }).click();
const widen = ({ page }: Journey) => page.setViewportSize({ width: 1900, height: 1000 });

/** Requests the page on which an employee clocks in and out. `action` does one of the two. */
async function atLink(url: string, action?: 'in' | 'out') {
  const token = url.split('/').pop()!;
  const answer = await fetch(url, action && { method: 'POST', body: new URLSearchParams({ token, action }) });
  return { status: answer.status, text: await answer.text() };
}

test('a first employee gets a link that clocks in until it is replaced, and leaves and comes back', async () => {
  const app = await sharedApp();
  await becomeSecondOwner(app);
  await widen(app);
  const box = await openScreen(app, 'timeclock');
  await press(app, 'Add employees');
  await app.page.keyboard.type('Lena');
  await app.page.keyboard.press('Enter');
  const link = dialog(app).getByLabel('Personal link');
  const old = await link.inputValue();
  expect((await atLink(old, 'in')).text).toContain('You are clocked in.');
  const zone = await app.page.evaluate(() => Intl.DateTimeFormat().resolvedOptions().timeZone);
  expect(app.platform.requests('PUT /api/time-clock/settings')).toHaveLength(1);

  await inDialog(app, 'New link');
  await inDialog(app, 'Create new link');
  await expect.poll(() => link.inputValue()).not.toBe(old);
  const current = await link.inputValue();
  expect([(await atLink(old)).status, (await atLink(current)).status]).toEqual([404, 200]);
  app.platform.answer('POST /api/time-clock/employees/{employee}/link', { status: 500, times: 1 });
  await inDialog(app, 'New link');
  await inDialog(app, 'Create new link');
  await toast(app).toContain('Couldn’t create a new link. The current one may have stopped working.');

  await inDialog(app, 'Deactivate');
  await app.text('#embed-host .empty').toBe('No employees yet.');
  await box.getByRole('switch', { name: 'Show inactive' }).click();
  await rowOf(app, 'Lena').click();
  await inDialog(app, 'Restore');
  await rowOf(app, 'Lena').getByText('Active', { exact: true }).waitFor();
  await placeOf(app, 'Settings');
  await expect.poll(() => box.getByLabel('Time zone').inputValue()).toBe(zone);
  await placeOf(app, 'Today');
  await rowOf(app, 'Lena').waitFor();
  await placeOf(app, 'Employees');
  await atLink(current, 'out');
  await placeOf(app, 'Today');
  await app.text('#embed-host .empty').toBe('No one is clocked in.');
});

test('the board uses the business’s time zone, and a missing exit can only get a possible time', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await (
    await app.context.newCDPSession(page)
  ).send('Emulation.setTimezoneOverride', { timezoneId: 'America/New_York' });
  await widen(app);
  await openScreen(app, 'timeclock');
  await app.texts('.tc-counters strong').toEqual(['6', '7', '3', '1']);
  const time = new Intl.DateTimeFormat('en', {
    timeZone: 'Asia/Jerusalem',
    hour: 'numeric',
    minute: '2-digit',
  });
  const overview = await page.evaluate(() =>
    Reflect.get(window, 'qv2').webScreenFetch({ path: '/api/time-clock/overview' }),
  );
  const { in_now } = JSON.parse(Buffer.from(Object.values<number>(overview.body)).toString());
  await expect
    .poll(() => rowOf(app, in_now[0].name).innerText())
    .toContain(time.format(new Date(in_now[0].since)));
  await page.locator('[data-list=notIn]').click();
  await rowOf(app, 'Lena Fischer').getByText('9:00 AM').waitFor();
  await page.locator('[data-list=leave]').click();
  await rowOf(app, 'Grace Okafor').or(rowOf(app, 'תמר אברהם')).first().waitFor();

  await page.locator('[data-list=missing]').click();
  await rowOf(app, 'מאיה לוי').getByRole('button', { name: 'Clock out' }).click();
  const field = dialog(app).getByLabel('Clock-out time');
  const day = (await field.getAttribute('min'))!.slice(0, 10);
  const tryTime = async (value: string) => {
    await field.fill(value);
    await dialog(app).locator('[type=submit]').click();
  };
  await tryTime(`${day}T08:00`);
  await sentence(app).toBe('Check the times.');
  await tryTime(`${Number(day.slice(0, 4)) + 1}${day.slice(4)}T08:00`);
  await sentence(app).toBe('That time is still in the future.');
  await tryTime(`${day}T16:00`);
  await toast(app).toContain('Clocked out');
  await app.texts('.tc-counters strong').toEqual(['5', '7', '2', '1']);
  expect(platform.requests('POST /api/time-clock/employees/{employee}/clock')).toHaveLength(2);
});

/** Opens the days of one employee in the previous month. */
async function openLastMonth(app: Journey, name: string) {
  await widen(app);
  const box = await openScreen(app, 'timeclock', '/time-clock/timesheets');
  await press(app, 'Previous month');
  await rowOf(app, name).click();
  await box.getByRole('columnheader', { name: 'Out' }).waitFor();
  return box;
}

const shift = (app: Journey, at: number) => dialog(app).locator('.tc-shift').nth(at);

async function fillShift(app: Journey, at: number, times: [string, string]) {
  await shift(app, at).getByLabel('In', { exact: true }).fill(times[0]);
  await shift(app, at).getByLabel('Out', { exact: true }).fill(times[1]);
}

test('in one day a shift goes, another changes and a night is added; what overlaps or fails half-way stays typed', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const box = await openLastMonth(app, 'Lena Fischer');
  const worked = box.locator('tbody tr', { hasText: '9:' }).nth(4);
  const day = rowOf(app, await worked.locator('td').first().innerText());
  const text = () => day.innerText();
  await day.click();
  await shift(app, 0).getByLabel('Out', { exact: true }).press('Delete');
  await inDialog(app, 'Save');
  await sentence(app).toBe('Enter a complete date or time.');
  await fillShift(app, 0, ['09:00', '12:00']);
  await inDialog(app, 'Add a shift');
  await fillShift(app, 1, ['11:00', '13:00']);
  await inDialog(app, 'Save');
  await sentence(app).toBe('Add a reason.');
  await dialog(app).getByLabel('Reason').fill('Agreed');
  await inDialog(app, 'Save');
  await sentence(app).toMatch(/^Some changes were saved\. This overlaps another shift\./);
  await expect.poll(() => shift(app, 1).getByLabel('In', { exact: true }).inputValue()).toBe('11:00');
  await fillShift(app, 1, ['13:00', '15:00']);
  await inDialog(app, 'Save');
  await toast(app).toContain('Day updated');
  await expect.poll(text).toMatch(/9:00\sAM\s*1:00\sPM/);

  await day.click();
  await shift(app, 0).getByRole('button', { name: 'Remove shift' }).click();
  await fillShift(app, 0, ['12:30', '15:30']);
  await inDialog(app, 'Add a shift');
  await fillShift(app, 1, ['22:00', '06:00']);
  await dialog(app).getByLabel('Reason').fill('Swapped');
  const before = platform.requests('* /api/time-clock/entries/{rest*}').length;
  await (await platform.area('time-clock')).failSecondWrite();
  await inDialog(app, 'Save');
  await sentence(app).toBe('Some changes were saved. Something went wrong. Try again.');
  await expect.poll(() => dialog(app).locator('.tc-shift').count()).toBe(2);
  await inDialog(app, 'Save');
  await dialog(app).waitFor({ state: 'detached' });
  expect(platform.requests('* /api/time-clock/entries/{rest*}').length - before).toBe(4);
  await expect.poll(text).toMatch(/12:30\sPM\s*10:00\sPM\s*3:30\sPM\s*6:00\sAM\s*11:00/);
  await expect.poll(() => text()).toContain('Night');
  await page.keyboard.press('Escape');
});

/** Adds yesterday's forgotten clock-outs, without which the previous month can't be locked on the first of a month. */
async function closeYesterday({ page }: Journey) {
  await page.evaluate(async () => {
    const { webScreenFetch } = Reflect.get(window, 'qv2');
    const headers = { 'content-type': 'application/json' };
    const { body } = await webScreenFetch({ path: '/api/time-clock/overview' });
    for (const { employee_id, name, since } of JSON.parse(new TextDecoder().decode(body)).missing_out) {
      if (name === 'Omar Nasser') continue;
      const at = new Date(Date.parse(since) + 3600_000).toISOString();
      const text = JSON.stringify({ action: 'out', at });
      const path = `/api/time-clock/employees/${employee_id}/clock`;
      await webScreenFetch({ method: 'POST', path, headers, body: { text } });
    }
  });
}

test('a month is locked for everybody once all of it was shown and its shifts are closed; the saved file holds what is shown', async () => {
  const app = await sharedApp();
  await closeYesterday(app);
  const box = await openLastMonth(app, 'Omar Nasser');
  const omar = box.locator('tbody tr', { hasText: 'Omar Nasser' });
  const sent = () => app.platform.requests('POST /api/time-clock/periods/{period}/lock').length;
  await press(app, 'Approve and lock month');
  await toast(app).toContain('This locks the month for everyone. Check it, then press again.');
  await omar.waitFor();
  expect(sent()).toBe(0);
  await press(app, 'Approve and lock month');
  await toast(app).toContain('Some shifts are still open. Close them first.');
  await omar.click();
  await box.locator('tbody tr', { hasText: 'Still clocked in' }).click();
  await shift(app, 0).getByLabel('Out', { exact: true }).fill('16:00');
  await dialog(app).getByLabel('Reason').fill('Called him');
  await inDialog(app, 'Save');
  await dialog(app).waitFor({ state: 'detached' });
  await press(app, 'Approve and lock month');
  await omar.waitFor();
  await press(app, 'Approve and lock month');
  await box.getByText('Locked', { exact: true }).waitFor();
  await omar.click();
  await omar.waitFor({ state: 'detached' });
  await box.locator('tbody tr').first().click();
  await expect.poll(() => dialog(app).count()).toBe(0);

  await press(app, 'Export CSV');
  await cancelChooser(app);
  await press(app, 'Export CSV');
  const path = join(app.computer.home, 'hours.csv');
  await saveAs(app, path);
  await toast(app).toContain('CSV downloaded');
  await expect.poll(() => app.page.locator('.ns-toast', { hasText: 'CSV downloaded' }).count()).toBe(1);
  expect(readFileSync(path, 'utf8')).toMatch(/^\ufeff"Name","Days","Total","100%".*\r\n"Omar Nasser"/);
  await press(app, 'Unlock');
  await press(app, 'Approve and lock month');
});

test('a leave is approved, a time fix rejected and half a day added; badge and board follow', async () => {
  const app = await sharedApp();
  await widen(app);
  const box = await openScreen(app, 'timeclock', '/time-clock/requests');
  await app.text('nav .ns-badge').toBe('3');
  const letGo = holdNext(app, 'POST /api/time-clock/absences/{id}/decide');
  await rowOf(app, 'A week with my parents').getByRole('button', { name: 'Approve' }).click();
  await expect.poll(() => rowOf(app, 'Time fix').getByRole('button').first().isEnabled()).toBe(true);
  letGo();
  await app.text('nav .ns-badge').toBe('2');
  // the decided request keeps its place, so that the next one doesn't move under the pointer
  await app.page.locator('tr[inert]', { hasText: 'A week with my parents' }).waitFor();
  // if the second click of a double click hits another request all the same, it does nothing
  await rowOf(app, 'Time fix').getByRole('button', { name: 'Approve' }).hover();
  await app.page.mouse.down({ clickCount: 2 });
  await app.page.mouse.up({ clickCount: 2 });
  await rowOf(app, 'Time fix').getByRole('button', { name: 'Reject' }).click();
  await app.text('nav .ns-badge').toBe('1');
  await press(app, 'Add leave');
  await app.page.locator('tr[inert]').first().waitFor({ state: 'detached' });
  const employee = dialog(app).getByLabel('Employee');
  const names = employee.locator('option');
  await names.getByText('Lena Fischer').waitFor({ state: 'attached' });
  const listed = await names.evaluateAll((all) =>
    all.map((one) => ({ id: (one as HTMLOptionElement).value, name: one.textContent })),
  );
  const employees = [{ id: 'new', name: 'Aaron Adler' }, ...listed];
  app.platform.answer('GET /api/time-clock/employees', { body: { employees }, times: 1 });
  await returnToWindow(app);
  await expect.poll(() => names.first().textContent()).toBe('Aaron Adler');
  await expect.poll(() => employee.inputValue()).toBe(listed[0]?.id);
  await employee.selectOption({ label: 'Lena Fischer' });
  await dialog(app).getByLabel('Length').selectOption('half');
  await dialog(app).locator('[type=submit]').click();
  await toast(app).toContain('Leave added');
  const letLastGo = holdNext(app, 'POST /api/time-clock/{kind}/{id}/decide');
  await press(app, 'Approve');
  await box.getByRole('switch', { name: 'Show decided' }).click();
  letLastGo();
  await app.page.locator('nav .ns-badge').waitFor({ state: 'detached' });
  await rowOf(app, 'Time fix').getByText('Rejected').waitFor();
  await placeOf(app, 'Today');
  await box.locator('[data-list=leave]').click();
  await rowOf(app, 'Lena Fischer').getByText('Vacation').waitFor();
  await placeOf(app, 'Timesheets');
  await rowOf(app, 'Lena Fischer').click();
  await box.getByText('Vacation · Half day').waitFor();
});

test('a place takes the computer’s position, and keeps its coordinates without one', async () => {
  const app = await sharedApp();
  await widen(app);
  const box = await openScreen(app, 'timeclock', '/time-clock/settings');
  const tools = await app.context.newCDPSession(app.page);
  await tools.send('Emulation.setGeolocationOverride', {
    latitude: 32.0853,
    longitude: 34.78180555,
    accuracy: 5,
  });
  await press(app, 'Add place');
  await dialog(app).getByLabel('Name').fill('Harbor');
  await inDialog(app, 'Use my current location');
  const values = () =>
    Promise.all(['Latitude', 'Longitude'].map((name) => dialog(app).getByLabel(name).inputValue()));
  await expect.poll(values).toEqual(['32.0853', '34.781806']);
  await tools.send('Emulation.setGeolocationOverride', {});
  await inDialog(app, 'Use my current location');
  await sentence(app).toBe('Location unavailable');
  await expect.poll(() => values()).toEqual(['32.0853', '34.781806']);

  // the position comes after the owner has typed another one
  await app.page.evaluate(() => {
    navigator.geolocation.getCurrentPosition = (found) => {
      const position = { coords: { latitude: 1, longitude: 2 } } as GeolocationPosition;
      Reflect.set(window, 'find', () => found(position));
    };
  });
  await inDialog(app, 'Use my current location');
  await dialog(app).getByLabel('Latitude').fill('32.1');
  await app.page.evaluate('find()');
  await dialog(app).getByRole('button', { name: 'Use my current location', disabled: false }).waitFor();
  await expect.poll(values).toEqual(['32.1', '34.781806']);
  await inDialog(app, 'Save');
  await rowOf(app, 'Harbor').click();
  await dialog(app).getByLabel('Radius (meters)').fill('155');
  await inDialog(app, 'Save');
  await box.getByText('155 m').waitFor();
  await rowOf(app, 'Harbor').click();
  await inDialog(app, 'Remove');
  await inDialog(app, 'Remove');
  await toast(app).toContain('Place removed');
  await rowOf(app, 'Harbor').waitFor({ state: 'detached' });
});

test('another rule set changes the columns, and unsaved edits survive a change of theme and leaving the screen', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  await widen(app);
  const sendRuleSets = holdNext(app, 'GET /api/time-clock/rulesets');
  const box = await openScreen(app, 'timeclock', '/time-clock/settings');
  await expect.poll(() => box.getByLabel('Rule set').isDisabled()).toBe(true); // their rates aren't there yet
  sendRuleSets();
  await box.getByLabel('Rule set').selectOption('us_ca');
  await box.getByText('Adjust the rules').click();
  const tiers = box.getByRole('group', { name: 'Daily overtime' });
  await tiers.getByLabel('After (hours)').first().fill('7,5');
  await tiers.getByLabel('Rate (%)').first().fill('133,33');

  await page.evaluate(`desktopTheme.set('light')`);
  await leaveScreen(app);
  const asked = platform.requests('* /api/time-clock/{rest*}').length;
  await openScreen(app, 'api_keys');
  await page.waitForTimeout(500);
  expect(platform.requests('* /api/time-clock/{rest*}')).toHaveLength(asked);
  await openScreen(app, 'timeclock');
  await expect.poll(() => platform.requests('GET /api/time-clock/settings').length).toBe(2);
  await expect.poll(() => tiers.getByLabel('Rate (%)').first().inputValue()).toBe('133,33');
  await press(app, 'Save');
  await toast(app).toContain('Settings saved');
  await press(app, 'Prepare the WhatsApp message');
  await box.getByText('Waiting for WhatsApp approval').waitFor();
  await placeOf(app, 'Timesheets');
  await press(app, 'Previous month'); // on the first of a month, the present one has no overtime yet
  await box.getByRole('columnheader', { name: '133.3%' }).waitFor();
  await placeOf(app, 'Settings');
  await box.getByText(/· Ready$/).waitFor();

  await placeOf(app, 'Employees');
  await rowOf(app, 'Lena Fischer').click();
  await dialog(app).getByLabel('Hourly rate').fill('12,5');
  await leaveScreen(app);
  await expect.poll(() => dialog(app).count()).toBe(0);
  await openScreen(app, 'timeclock');
  await expect.poll(() => dialog(app).getByLabel('Hourly rate').inputValue()).toBe('12,5');
  await inDialog(app, 'Save');
  await rowOf(app, 'Lena Fischer').click();
  await expect.poll(() => dialog(app).getByLabel('Hourly rate').inputValue()).toBe('12.5');
});
