import { expect, onTestFinished, test } from 'vitest';
import { startPracticePlatform, webServersPage } from '../../practice-platform/index.ts';
import { elsewhere } from './changed-elsewhere/area.ts';
import { withMicrophone } from '../support/composer.ts';
import { openContracts } from '../support/contracts.ts';
import { speak } from '../support/frame.ts';
import { gate } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { leaveScreen, openScreen, openTab, press } from '../support/screens.ts';
import { reloadPage } from '../support/sidebar.ts';
import { openPanel } from '../support/work-panels.ts';

test('the recording of a meeting and typed text survive a kill, and only a sign-out asks about them', async () => {
  const [platform, computer] = [await startPracticePlatform(), makePracticeComputer()];
  onTestFinished(() => platform.stop().then(computer.remove));
  const first = await openApp({ platform, computer, env: withMicrophone(computer) });
  await first.mainView();
  await (
    await openScreen(first, 'feature_request')
  )
    .getByRole('textbox')
    .first()
    .fill('Ring when it is done');
  await openScreen(first, 'brain');
  await openTab(first, 'record');
  await first.page.getByLabel('Title').fill('Team: Monday');
  await press(first, 'Start recording');
  await first.text('.brain-clock').toMatch(/00:0[6-9]/); // the browser writes its storage with a delay
  await first.kill();

  const app = await openApp({ platform, computer });
  await app.mainView();
  const request = await openScreen(app, 'feature_request');
  await expect.poll(() => request.getByRole('textbox').first().inputValue()).toBe('Ring when it is done');
  await openScreen(app, 'brain');
  await app.text('.brain-offer').toMatch(/unsaved recording \(00:0[5-9]\)/);
  await leaveScreen(app);

  await app.page.locator('#btn-settings').click();
  await app.page.locator('#btn-disconnect').click();
  await app
    .text('dialog.confirm-dialog')
    .toMatch(/aren’t saved: (?!.*Business Brain)(?=.*Suggest an improvement).*Team: Monday/s);
  await press(app, 'Keep editing', 'dialog[open]');
}, 120_000);

test('a request sent while the app was quitting isn’t shown as unsent later', async () => {
  const [platform, computer] = [await startPracticePlatform(), makePracticeComputer()];
  onTestFinished(() => platform.stop().then(computer.remove));
  const name = ({ page }: Journey) => page.getByRole('dialog').getByLabel('Full name');
  async function begin(app: Journey) {
    await app.mainView();
    const box = await openScreen(app, 'contracts');
    await box.locator('[data-places]').selectOption('contacts');
    await press(app, 'New contact');
  }
  const first = await openApp({ platform, computer });
  await begin(first);
  await name(first).fill('Ruth Adler');
  await first.page.getByRole('dialog').getByLabel('Email').fill('ruth@adler.example');
  const route = 'POST /api/contracts/workspaces/{wid}/assets/contact';
  platform.answer(route, { delay: 2500, times: 1 });
  await first.page.keyboard.press('Enter');
  await expect.poll(() => platform.requests(route).length).toBe(1);
  await first.quit();

  const app = await openApp({ platform, computer });
  await begin(app);
  await app.page.waitForTimeout(500);
  await expect.poll(() => name(app).inputValue()).toBe('');
}, 120_000);

test('an owner who typed nothing, or removed it again, is never asked about unsaved work', async () => {
  const app = await sharedApp();
  const box = (await openScreen(app, 'feature_request')).getByRole('textbox').first();
  await box.fill('Ring');
  await box.fill('');
  await leaveScreen(app);
  const kept = 'Object.keys(localStorage).filter((key) => key.startsWith("typed:"))';
  await expect.poll(() => app.page.evaluate(kept)).toEqual([]);

  await openScreen(app, 'timeclock', '/time-clock/employees');
  await press(app, 'Add employee');
  const name = app.page.getByRole('dialog').getByLabel('Full name');
  await name.fill('Dana');
  await name.fill('');
  await app.page.keyboard.press('Escape');
  await expect.poll(() => app.page.locator('dialog').count()).toBe(0);
});

test('what was typed in a dialog is there for an owner who left its screen and came back at once', async () => {
  const app = await sharedApp();
  const { page } = app;
  const contracts = await openScreen(app, 'contracts');
  async function begin() {
    await contracts.locator('[data-places]').selectOption('contacts');
    await press(app, 'New contact');
  }
  await begin();
  const name = page.getByRole('dialog').getByLabel('Full name');
  await name.fill('Ruth Adler');
  await page.evaluate(`closeEmbed(); openEmbed('contracts')`);
  await expect.poll(() => page.locator('dialog').count()).toBe(0);
  await begin();
  await expect.poll(() => name.inputValue()).toBe('Ruth Adler');

  // "Keep editing" leaves the texts and the focus in the form
  await page.keyboard.press('Escape');
  await press(app, 'Keep editing', 'dialog[open]');
  await expect.poll(() => page.locator('dialog').count()).toBe(1);
  await page.keyboard.type('-Katz');
  await expect.poll(() => name.inputValue()).toBe('Ruth Adler-Katz');
});

test('a form can be left before its answer: a failure is reported and the text returns, and the next form isn’t affected', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const form = page.locator('dialog.ns-dialog');
  const name = form.getByLabel('Full name');
  /** Saves, leaves and opens the same form again. The returned function lets the platform's answer arrive. */
  async function leaveEarly(open: () => Promise<unknown>, route: string, status: number) {
    await open();
    await name.fill('Ruth Adler');
    await form.getByLabel('Email').fill(`ruth-${status}@adler.example`);
    const slow = gate();
    platform.answer(route, { ...(status === 500 && { status }), until: slow.opened, times: 1 });
    const asked = platform.requests(route).length;
    await page.keyboard.press('Enter');
    await expect.poll(() => platform.requests(route).length).toBe(asked + 1);
    await page.keyboard.press('Escape');
    await app.text('dialog.confirm-dialog').toContain('may still go through');
    await press(app, 'Leave anyway', 'dialog.confirm-dialog');
    await expect.poll(() => page.locator('dialog').count()).toBe(0);
    await open();
    await expect.poll(() => name.inputValue()).toBe('');
    return slow.open;
  }

  const contracts = await openScreen(app, 'contracts');
  await contracts.locator('[data-places]').selectOption('contacts');
  const newContact = () => press(app, 'New contact');
  const CONTACT = 'POST /api/contracts/workspaces/{wid}/assets/contact';
  (await leaveEarly(newContact, CONTACT, 500))();
  await page.getByText(/“.?New contact.?” couldn’t be finished/).waitFor();
  await expect.poll(() => name.inputValue()).toBe('Ruth Adler');

  const outreach = await openScreen(app, 'outreach', '/audiences/contacts');
  const addContact = () => press(app, 'Add contact');
  (await leaveEarly(addContact, 'POST /api/audience/contacts', 500))();
  await page.getByText(/“.?Add contact.?” couldn’t be finished/).waitFor();
  await expect.poll(() => name.inputValue()).toBe('Ruth Adler');
  await press(app, 'Cancel', 'dialog.ns-dialog');

  const goOn = await leaveEarly(addContact, 'POST /api/audience/contacts', 200);
  await name.fill('Tom');
  goOn();
  await outreach.getByText('ruth-200@adler.example').waitFor();
  await form.getByLabel('Email').fill('tom@adler.example');
  await page.keyboard.press('Enter');
  await outreach.getByText('tom@adler.example').waitFor();
});

test('a name that was refused after its dialog had closed is offered in the next one, until it is accepted', async () => {
  const app = await sharedApp();
  await openScreen(app, 'brain');
  const name = app.page.getByRole('dialog').getByRole('textbox');
  const begin = () => press(app, 'New notebook');
  await begin();
  await name.fill('Suppliers');
  app.platform.answer('POST /api/kb/notebooks', { status: 500, times: 1 });
  await app.page.keyboard.press('Enter');
  await app.page.locator('.ns-toast').first().waitFor();
  await begin();
  await expect.poll(() => name.inputValue()).toBe('Suppliers');
  await app.page.keyboard.press('Enter');
  await app.text('#embed-host').toContain('Suppliers');
  await openScreen(app, 'brain');
  await begin();
  await expect.poll(() => name.inputValue()).toBe('');
});

test('half-written replies stay each with its own person, also in another window', async () => {
  const app = await sharedApp();
  const { page } = app;
  const box = page.locator('.hub-thread textarea');
  async function choose(name: string) {
    const back = page.getByRole('button', { name: 'All conversations' });
    if (await back.isVisible()) await back.click();
    await page.locator('.hub-talks button', { hasText: name }).click();
  }
  async function openMessages() {
    await openScreen(app, 'social');
    await openTab(app, 'inbox');
    await openTab(app, 'messages');
  }
  await openMessages();
  await choose('Maya Rosen');
  await box.fill('Yes, Maya');
  await choose('יעל אברהם');
  await box.fill('No, Yael');
  await choose('Maya Rosen');
  await box.fill('Yes, Maya, on Friday');
  await expect.poll(() => page.evaluate('JSON.stringify({ ...localStorage })')).toContain('on Friday');

  await reloadPage(app);
  await openMessages();
  await choose('יעל אברהם');
  await expect.poll(() => box.inputValue()).toBe('No, Yael');
  await box.fill('As I told Maya: yes, Maya, on Friday');
  await press(app, 'Send', '.hub-thread');
  await expect.poll(() => box.inputValue()).toBe('');
  await choose('Maya Rosen');
  await expect.poll(() => box.inputValue()).toBe('Yes, Maya, on Friday');
});

test('a note is kept although a chat message contains the same words, and is gone once its own form has sent it', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const name = async () => (await openScreen(app, 'workspace')).getByRole('textbox').first();
  await expect.poll(async () => (await name()).inputValue()).not.toBe('');
  await (await name()).fill('Olive');
  await leaveScreen(app);
  await page.locator('#input').fill('Call the olive press');
  await page.keyboard.press('Enter');
  const sent = () => platform.requests('POST /api/agents/{agent}/chat/start').at(-1)?.body;
  await expect.poll(sent).toMatchObject({ message: 'Call the olive press' });
  await expect.poll(async () => (await name()).inputValue()).toBe('Olive');

  let answer = () => {};
  const until = new Promise<void>((go) => (answer = go));
  const look = 'GET /api/auth/workspace'; // the app sends this request before it saves
  const looks = platform.requests(look).length;
  platform.answer(look, { until, times: 1 });
  await press(app, 'Save');
  await expect.poll(() => platform.requests(look).length).toBe(looks + 1);
  await leaveScreen(app);
  await page.locator('#input').fill('And the bakery');
  answer();
  const kept = 'Object.keys(localStorage).filter((key) => key.startsWith("typed:"))';
  await expect.poll(() => page.evaluate(kept)).toEqual([]);
});

test('what was typed is there in another language too, in a screen, a web screen and a panel', async () => {
  const app = await sharedApp();
  const { page } = app;
  const idea = async () => (await openScreen(app, 'feature_request')).getByRole('textbox').first();
  async function employee(add: string, name: string) {
    await openScreen(app, 'timeclock', '/time-clock/employees');
    await press(app, add);
    return page.getByRole('dialog').getByLabel(name);
  }
  const goal = async (label: string) => (await openPanel(app, 'btn-goals')).getByLabel(label).last();

  await (await idea()).fill('Ring');
  await (await employee('Add employee', 'Full name')).fill('Dana Levi');
  await leaveScreen(app);
  await (await goal('New goal')).fill('Call back');
  await page.locator('#btn-workspace-back:visible').click();

  await speak(app, 'he');
  const box = await idea();
  await expect.poll(() => box.inputValue()).toBe('Ring');
  const name = await employee('הוספת עובד', 'שם מלא');
  await expect.poll(() => name.inputValue()).toBe('Dana Levi');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'המשך עריכה' }).click();
  await leaveScreen(app);
  const again = await goal('יעד חדש');
  await expect.poll(() => again.inputValue()).toBe('Call back');
  await expect
    .poll(() => page.locator('#workspace-body').getByLabel('יעד חדש').first().inputValue())
    .toBe('');
});

test('a sign-out names the work of an earlier window in the language that is spoken now', async () => {
  const app = await sharedApp();
  await (await openScreen(app, 'feature_request')).getByRole('textbox').first().fill('Ring');
  await leaveScreen(app);
  const earlier = JSON.stringify({ name: 'My goals', value: [] }); // stored by an earlier version of the app
  await app.page.evaluate(`localStorage.setItem('typed:work|goals', ${JSON.stringify(earlier)})`);
  await speak(app, 'he');
  await reloadPage(app);
  await app.page.locator('#btn-settings').click();
  await app.page.locator('#btn-disconnect').click();
  await app.text('dialog.confirm-dialog').toMatch(/הצעה לשיפור.*My goals|My goals.*הצעה לשיפור/s);
  await press(app, 'המשך עריכה', 'dialog[open]');
});

test('a sign-out names what was begun on a record until the platform says that somebody has deleted it', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const [{ id }] = await elsewhere(app, 'GET', '/api/contracts/workspaces');
  const contacts = `/api/contracts/workspaces/${id}/assets/contact`;
  const payload = { name: 'Ruth', email: 'ruth@adler.example' };
  const contact = await elsewhere(app, 'POST', contacts, { name: 'Ruth', payload });

  const contracts = await openScreen(app, 'contracts');
  await contracts.locator('[data-places]').selectOption('contacts');
  await contracts.locator('li', { hasText: 'Ruth' }).getByRole('button', { name: 'Edit' }).click();
  await page.getByRole('dialog').getByLabel('Full name').fill('Ruth Adler');
  const clock = await openScreen(app, 'timeclock', '/time-clock/settings');
  await clock.getByText('Market stall').click();
  await page.getByLabel('Radius (meters)').fill('155');
  await expect.poll(() => page.evaluate('JSON.stringify({ ...localStorage })')).toContain('155');
  await reloadPage(app);

  await page.locator('#btn-settings').click();
  async function signOut() {
    await page.locator('#btn-disconnect').click();
    return app.text('dialog.confirm-dialog');
  }
  const stay = (words: string) => press(app, words, 'dialog.confirm-dialog');
  platform.answer(`GET ${contacts}`, { status: 404, ...webServersPage, times: 1 });
  await (await signOut()).toMatch(/Contracts.*Time clock|Time clock.*Contracts/s);
  await stay('Keep editing');

  await elsewhere(app, 'DELETE', `${contacts}/${contact.id}`, { revision: 1 });
  await (await signOut()).toMatch(/^(?!.*Contracts).*Time clock/s);
  await stay('Keep editing');
  await elsewhere(app, 'DELETE', '/api/time-clock/sites/site-2');
  await (await signOut()).toContain('Sign out on this computer?');
  await stay('Cancel');
}, 60_000);

test('whoever opens a record that somebody has deleted gets back what they had written there', async () => {
  const app = await sharedApp();
  const { page, platform } = app;
  const { screen, open, unfold } = await openContracts(app);
  await open('Lia Stern');
  await unfold('Manage contract');
  await unfold('Organization and internal follow-up');
  await screen.getByLabel('Internal notes').fill('She wants the oven by May');
  await leaveScreen(app);
  await openContracts(app);
  const gone = { status: 404, body: { detail: 'Contract not found' } };
  platform.answer('GET /api/contracts/envelopes/{id}', gone);
  await screen.locator('.ct-link', { hasText: 'Lia Stern' }).first().click();
  const told = page.getByRole('dialog', { name: 'This no longer exists.' });
  await expect.poll(() => told.getByRole('textbox').inputValue()).toBe('She wants the oven by May');
  await press(app, 'Close', 'dialog[open]');
  const kept = 'Object.keys(localStorage).filter((key) => key.startsWith("typed:"))';
  await expect.poll(() => page.evaluate(kept)).toEqual([]);
}, 60_000);

test('a sign-out doesn’t name what had arrived when the app was killed', async () => {
  const [platform, computer] = [await startPracticePlatform(), makePracticeComputer()];
  onTestFinished(() => platform.stop().then(computer.remove));
  const first = await openApp({ platform, computer });
  await first.mainView();
  const clock = await openScreen(first, 'timeclock', '/time-clock/settings');
  await clock.getByText('Market stall').click();
  await first.page.getByLabel('Address').fill('Agrippas 3');
  const route = 'PATCH /api/time-clock/sites/{site}';
  const slow = gate();
  platform.answer(route, { until: slow.opened });
  await press(first, 'Save', 'dialog[open]');
  await expect.poll(() => platform.requests(route).length).toBe(1);
  await first.page.waitForTimeout(3000); // the browser writes its storage with a delay
  await first.kill();
  slow.open();

  const app = await openApp({ platform, computer });
  await app.mainView();
  expect(await app.page.evaluate('JSON.stringify({ ...localStorage })')).toContain('Agrippas 3');
  await app.page.locator('#btn-settings').click();
  await app.page.locator('#btn-disconnect').click();
  await app.text('dialog.confirm-dialog').toContain('Sign out on this computer?');
}, 120_000);

test('a sign-out names an edited contract once, by the name that it has now', async () => {
  const app = await sharedApp();
  const { screen } = await openContracts(app);
  await openTab(app, 'templates');
  await press(app, 'Use template');
  await screen.getByLabel('Contract title').fill('Daily bread');
  await screen.getByLabel('Contract title').fill('Weekly bread');
  await leaveScreen(app);
  await app.page.locator('#btn-settings').click();
  await app.page.locator('#btn-disconnect').click();
  await app.text('dialog.confirm-dialog').toMatch(/^[^,]*Weekly bread[^,]*$/);
  await press(app, 'Keep editing', 'dialog[open]');
});
