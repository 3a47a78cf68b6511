// Campaigns by WhatsApp, email and text message, from the first choice until delivery, and what can go wrong.
import { expect, onTestFinished, test } from 'vitest';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { speak } from '../support/frame.ts';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { leaveScreen, openScreen, openTab, press } from '../support/screens.ts';

const WORKS = { timeout: 60_000 };
const TEST = 'POST /api/audience/test-send';
const host = '#embed-host';

async function openCampaigns(app: Journey, path = '/audiences/campaigns') {
  await app.page.setViewportSize({ width: 1900, height: 1000 });
  return openScreen(app, 'outreach', path);
}
const goTo = (app: Journey, step: string) =>
  app.page.locator('.cmp-steps').getByRole('button', { name: step }).click();
const rowOf = (app: Journey, text: string) => app.page.locator(`${host} tbody tr:visible`, { hasText: text });

/** Begins a campaign from both of the owner's WhatsApp numbers, with a message that is approved for both. */
async function beginOnWhatsApp(app: Journey, name: string) {
  const box = await openCampaigns(app);
  await press(app, 'New campaign');
  await app.page.locator('#embed-host h3:focus').waitFor();
  await box.locator('.cmp').getByRole('button', { name: 'WhatsApp' }).click();
  await box.getByLabel('+1 555 0100').check();
  await box.getByLabel('+1 555 0142').check();
  await goTo(app, 'Message');
  await box.getByLabel('Campaign name · only you see it').fill(name);
  await box.getByLabel('Approved message').selectOption({ label: 'weekly news' });
  await box.getByLabel('Personalized value 1').fill('{{first_name}}');
  return box;
}

test('a WhatsApp campaign goes from two numbers to two lists with a tag: counted, tested, confirmed once, delivered', async () => {
  const app = await sharedApp();
  const box = await beginOnWhatsApp(app, 'Fresh on Friday');
  await press(app, 'Send a test');
  await box.getByLabel('Test phone including country code').fill('+15550177');
  app.platform.answer(TEST, { lost: true, times: 1 });
  await press(app, 'Send to test number');
  await box.getByText('No answer came').waitFor(WORKS);
  await goTo(app, 'Audience');
  await goTo(app, 'Message');
  await press(app, 'Send a test');
  await press(app, 'Send to test number');
  await box.getByText('Test delivered on WhatsApp').waitFor(WORKS);
  // the second click of a double click: after a quick answer another button is there, and must not be pressed
  await box.getByRole('button', { name: 'Send another test' }).hover();
  await app.page.mouse.down({ clickCount: 2 });
  await app.page.mouse.up({ clickCount: 2 });

  await goTo(app, 'Audience');
  const counted = box.locator('.cmp-preview [role=status] strong');
  const count = async () => Number((await counted.innerText()).replace(/\D/g, '') || Number.NaN);
  await box.getByLabel(/^Newsletter/).check();
  await expect.poll(count, WORKS).toBeGreaterThan(0);
  const one = await count();
  await box.getByLabel(/^Wholesale/).check();
  await expect.poll(count, WORKS).toBeGreaterThan(one);
  const two = await count();
  await box.locator('.cmp-fields').getByRole('button', { name: 'Edit', exact: true }).last().click();
  await box.getByRole('combobox', { name: 'Include tags' }).fill('wholesale');
  await box.locator('.aud-tags [role=option]:visible').first().click();
  await expect.poll(count, WORKS).toBeLessThan(two);
  const recipients = await count();

  await goTo(app, 'Timing');
  await press(app, 'Send now');
  // this button only leads to the confirmation
  await box.getByRole('button', { name: 'Continue', exact: true }).dblclick();
  await box.getByRole('button', { name: 'Confirm and send now' }).dblclick();
  await rowOf(app, 'Fresh on Friday').waitFor(WORKS);
  await expect.poll(() => rowOf(app, 'Fresh on Friday').count()).toBe(1);
  const { composedCampaigns } = await app.platform.area('audience');
  const made = () => composedCampaigns().filter(({ name }) => name === 'Fresh on Friday');
  await expect.poll(made, WORKS).toMatchObject([{ recipients, delivered: recipients }]);
  const tests = app.platform.requests(TEST).map(({ body }) => Object(body).request_id);
  expect([tests.length, new Set(tests).size]).toEqual([2, 1]);
}, 180_000);

const composed = async (app: Journey, name: string) => {
  const { composedCampaigns } = await app.platform.area('audience');
  return composedCampaigns().filter((one) => one.name.startsWith(name));
};
const savedDraft = (app: Journey) => app.text('.cmp-head [role=status]').toBe('Draft saved');

test('a new list that takes long is chosen without undoing what was written or chosen meanwhile', async () => {
  const app = await sharedApp();
  const box = await openCampaigns(app);
  await press(app, 'New campaign');
  await box.locator('.cmp').getByRole('button', { name: 'Email' }).click();
  await goTo(app, 'Audience');
  await press(app, 'New list');
  await box.getByLabel('New list name').fill('Friends');
  await press(app, 'Empty list for later');
  const LISTS = 'POST /api/audience/lists';
  let makeList = holdNext(app, LISTS);
  await press(app, 'Save and select list');
  await expect.poll(() => app.platform.requests(LISTS).length, WORKS).toBe(1);
  await goTo(app, 'Message');
  const name = box.getByLabel('Campaign name · only you see it');
  await name.fill('Spring fair');
  makeList();
  await app.text('.cmp-preview').toContain('Friends');
  await expect.poll(() => name.inputValue()).toBe('Spring fair');
  await goTo(app, 'Audience');
  await press(app, 'New list');
  await box.getByLabel('New list name').fill('Family');
  await press(app, 'Empty list for later');
  makeList = holdNext(app, LISTS);
  await press(app, 'Save and select list');
  await box
    .locator('.aud-choose')
    .getByLabel(/^Newsletter/)
    .check();
  makeList();
  await box.getByText('List ready.').waitFor(WORKS);
  await app.text('.cmp-preview').toMatch(/Friends.*Newsletter|Newsletter.*Friends/s);
  await goTo(app, 'Message');
  await savedDraft(app);

  // the owner decides to stay after all while the draft is still being saved
  const saveDraft = holdNext(app, 'PUT /api/audience/campaign-drafts/{id}');
  await name.fill('Spring fairs');
  await press(app, 'Close setup');
  await press(app, 'Save draft and exit', 'dialog[open]');
  await press(app, 'Keep editing', 'dialog[open]');
  saveDraft();
  await savedDraft(app);
  await expect.poll(() => name.inputValue()).toBe('Spring fairs');
}, 180_000);

test('a mail sequence leaves at the times of its own zone, and a send that is saved unchanged keeps its time', async () => {
  const app = await sharedApp();
  const box = await openCampaigns(app);
  const year = new Date().getFullYear() + 1;
  await press(app, 'New campaign');
  const nameSenders = holdNext(app, 'GET /api/audience/email/senders');
  await box.locator('.cmp').getByRole('button', { name: 'Email' }).click();
  await goTo(app, 'Message');
  await box.getByLabel('Campaign name · only you see it').fill('Workshop');
  await box.getByLabel('Subject', { exact: true }).fill('Bake with us');
  await press(app, 'HTML');
  await box.getByRole('textbox', { name: 'HTML' }).fill('<p>See you there.</p>');
  await goTo(app, 'Audience');
  nameSenders(); // only now, when the step with the choice of a sender is left
  await box.getByLabel(/^Newsletter/).check();

  await goTo(app, 'Timing');
  await press(app, 'A sequence of sends');
  await box.getByLabel('Timezone').selectOption('Asia/Tokyo');
  const send = (at: number) => box.getByRole('group', { name: `Send ${at}`, exact: true });
  await send(1).getByLabel('Send date and time').fill(`${year}-03-01T09:00`);
  for (const at of [2, 3]) {
    await press(app, 'Add send');
    await send(at).getByLabel('How to set the time?').selectOption('relative');
  }
  await box.getByLabel('Shared reference date').fill(`${year}-03-10T18:00`);
  await send(2).getByLabel('Unit').selectOption({ label: 'Days' });
  await send(2).getByLabel('Interval').fill('2');
  await send(2).getByLabel('Relative to date').selectOption({ label: 'Before' });
  await send(3).getByLabel('Unit').selectOption({ label: 'Hours' });
  await send(3).getByLabel('Interval').fill('3');
  await send(3).getByLabel('Message content').selectOption('own');
  await send(3).getByLabel('Subject', { exact: true }).fill('How was it?');
  await goTo(app, 'Review');
  await press(app, 'Confirm schedule');

  await rowOf(app, 'Workshop · 2').waitFor(WORKS);
  const starts = async () =>
    (await composed(app, 'Workshop')).map((one) => new Date(one.starts).toISOString().slice(5, 16));
  const planned = ['03-01T00:00', '03-08T09:00', '03-10T12:00'];
  expect(await starts()).toEqual(planned);
  await openScreen(app, 'outreach', '/audiences/scheduled');
  await rowOf(app, 'Workshop · 2')
    .getByText(/Mar 8, .*6:00/)
    .waitFor(WORKS);
  await rowOf(app, 'Workshop · 3').getByText('How was it?').waitFor();

  await press(app, 'Edit: Workshop · 2');
  await goTo(app, 'Timing');
  await expect.poll(() => box.getByLabel('Send date and time').inputValue()).toBe(`${year}-03-08T18:00`);
  await goTo(app, 'Review');
  (await app.platform.area('audience')).dropNextAnswer();
  await press(app, 'Save changes');
  await rowOf(app, 'Workshop · 2')
    .getByText(/Mar 8, .*6:00/)
    .waitFor(WORKS);
  expect(await starts()).toEqual(planned);
}, 180_000);

test('what a text campaign lacks is said where it is missing; it bears a platform that is away, and leaves once', async () => {
  const app = await sharedApp();
  const box = await openCampaigns(app);
  const { platform } = app;
  const says = (text: string) => app.text('.cmp-foot [role=alert]').toBe(text);
  const section = (name: string) => app.text('.cmp-fields h3').toBe(name);
  const confirm = async (name: string) => {
    await goTo(app, 'Review');
    await press(app, name);
  };
  await press(app, 'New campaign');
  await box.locator('.cmp').getByRole('button', { name: 'SMS' }).click();
  await confirm('Confirm schedule');
  await section('Message');
  await says('Choose an SMS account, sender and message.');
  await box.getByLabel('Campaign name · only you see it').fill('Closed on Sunday');
  await box.getByLabel('SMS account').selectOption({ label: 'Bakery texts' });
  await box.getByLabel('Sender number').selectOption('+15554010001');
  await box.getByLabel('Message', { exact: true }).fill('We are closed this Sunday.');
  await confirm('Confirm schedule');
  await section('Audience');
  await says('Select at least one list, or choose all contacts.');
  await box.getByLabel(/^Newsletter/).check();
  await confirm('Confirm schedule');
  await section('Timing');
  await says('Choose a send date and time.');
  await press(app, 'Send now');
  await savedDraft(app);

  const comeBack = platform.answer('* /api/audience/{rest*}', { cut: true });
  await confirm('Confirm and send now');
  await app.text('.cmp-foot [role=alert]').not.toBe('');
  comeBack();
  await goTo(app, 'Message');
  await expect
    .poll(() => box.locator('.cmp-fields textarea').inputValue())
    .toBe('We are closed this Sunday.');

  const SEND = 'POST /api/audience/campaigns/sms';
  let refuse = () => {};
  const until = new Promise<void>((go) => (refuse = go));
  platform.answer(SEND, { status: 409, body: { detail: 'The number has no credit.' }, until, times: 1 });
  const asked = platform.requests(SEND).length;
  await confirm('Confirm and send now');
  await expect.poll(() => platform.requests(SEND).length, WORKS).toBe(asked + 1);
  await leaveScreen(app);
  refuse();
  await app.text('.ns-toast.error').toMatch(/Closed on Sunday.*no credit/);
  await openScreen(app, 'outreach');

  (await platform.area('audience')).dropNextAnswer();
  await confirm('Confirm and send now');
  await app.text('.cmp-foot [role=alert]').toContain('No answer came.');
  await press(app, 'Confirm and send now');
  await rowOf(app, 'Closed on Sunday').waitFor(WORKS);
  expect(await composed(app, 'Closed on Sunday')).toHaveLength(1);
}, 180_000);

test('a half-written campaign is there after a restart; changed elsewhere, it says so in Hebrew and can be left', async () => {
  const platform = await startPracticePlatform();
  const computer = makePracticeComputer();
  onTestFinished(async () => {
    await platform.stop();
    computer.remove();
  });
  const first = await openApp({ platform, computer });
  await first.mainView();
  const begun = await openCampaigns(first);
  await press(first, 'New campaign');
  await begun.locator('.cmp').getByRole('button', { name: 'Email' }).click();
  await goTo(first, 'Message');
  await begun.getByLabel('Campaign name · only you see it').fill('Half written');
  await first.quit(); // before the draft is saved automatically

  const app = await openApp({ platform, computer });
  await app.mainView();
  await speak(app, 'he');
  const box = await openCampaigns(app, '/audiences/scheduled');
  await box
    .getByText(/^טיוטות/)
    .first()
    .click();
  const isThere = platform.answer('GET /api/audience/campaign-drafts/{id}', { status: 404 });
  await press(app, 'המשך עריכה: Half written');
  await box.getByText('הטיוטה הזאת לא זמינה').waitFor(WORKS);
  isThere();
  await press(app, 'המשך עריכה: Half written');
  const name = box.getByLabel('שם הקמפיין');
  await expect.poll(() => name.inputValue(), WORKS).toBe('Half written');
  platform.answer('PUT /api/audience/campaign-drafts/{id}', {
    status: 409,
    body: { detail: 'This draft was changed elsewhere' },
  });
  await name.fill('Half written, and more');
  await app.text('.cmp-head [role=alert]').toContain('חלון אחר');
  await expect.poll(() => name.inputValue()).toBe('Half written, and more');
  await press(app, 'סגירת ההגדרה');
  await press(app, 'יציאה בלי לשמור', 'dialog[open]');
  await box.locator('.cmp').waitFor({ state: 'detached' });
}, 180_000);

test('a new agent answers a campaign, or a workflow that is drawn in the composer; looking at the chosen one keeps it', async () => {
  const app = await sharedApp();
  const { page } = app;
  const box = await beginOnWhatsApp(app, 'Spring cakes');
  await goTo(app, 'Continuation');
  await box.getByRole('button', { name: /^An agent takes over/ }).click();
  await press(app, 'Create a dedicated agent');
  const dialog = page.locator('dialog[open]');
  const purpose = dialog.getByRole('button', { name: 'Take orders and answer questions' });
  await purpose.waitFor(WORKS);
  const letTurnGo = holdNext(app, 'POST /api/agents/setup-wizard/turn');
  await purpose.click();
  await press(app, 'Not now', 'dialog[open]');
  letTurnGo();
  await page.waitForTimeout(300); // the late answer doesn't bring back what was given up
  await press(app, 'Create a dedicated agent');
  await purpose.click(WORKS);
  await dialog.getByRole('button', { name: 'Offer a call back within the hour' }).click(WORKS);
  await dialog.getByText('That’s all I need.').waitFor(WORKS);
  await press(app, 'Create agent', 'dialog[open]');
  await press(app, 'Continue', 'dialog[open]');
  const after = () => app.text('.cmp-preview > section:last-child p');
  await after().toBe('Campaign replies');

  await box.locator('.msg-selection').getByRole('button', { name: 'Edit' }).first().click();
  await box.getByRole('button', { name: /^A conversation flow/ }).click();
  await press(app, 'Open the flow editor here');
  await press(app, 'Blank workflow');
  const card = (name: string) => page.locator(`.graph-card[aria-label="${name}"]`);
  await card('WhatsApp template').getByText('Fresh this week').waitFor(WORKS);
  await box.locator('.journey-name').fill('After spring cakes');
  await box.locator('.journey-tools').getByRole('button', { name: 'Approve' }).click();
  await after().toBe('After spring cakes');
  await box.locator('.cmp-flow').waitFor({ state: 'hidden' });

  await press(app, 'Open the flow editor here');
  await press(app, 'All workflows');
  await after().toBe('After spring cakes');
  await press(app, 'Send the menu'); // this workflow is already approved
  await after().toBe('Send the menu');
  await box.locator('.journey-name').fill('Send the whole menu');
  await press(app, 'Back to campaign setup');
  await page.setViewportSize({ width: 1100, height: 1000 }); // at this width the preview replaces the fields
  await press(app, 'Preview campaign');
  await press(app, 'Back to editing');
  await page.setViewportSize({ width: 1900, height: 1000 });
  await goTo(app, 'Timing');
  await press(app, 'Send now');
  await goTo(app, 'Audience');
  await box.getByLabel(/^Wholesale/).check();
  await goTo(app, 'Review');
  await press(app, 'Confirm and send now');
  await app.text('.cmp-foot [role=alert]').toContain('Your changes to the conversation flow aren’t saved.');
  await press(app, 'Open the flow editor here');
  await press(app, 'Undo');
  await goTo(app, 'Review');
  const SEND = 'POST /api/audience/campaigns/whatsapp-template';
  const letSendGo = holdNext(app, SEND);
  await press(app, 'Confirm and send now');
  await expect.poll(() => app.platform.requests(SEND).length, WORKS).toBe(1);
  await openTab(app, 'lists');
  letSendGo();
  await app.texts('.ns-toast').toContain('Your campaign is on its way.');
  await app.text('#embed-host [aria-current=page]').toBe('Lists');
  await openTab(app, 'campaigns');
  await rowOf(app, 'Spring cakes').waitFor(WORKS);
  const [sent] = app.platform.requests(SEND);
  expect(sent?.body).toMatchObject({ reply_mode: 'workflow', reply_workflow_id: 'flow-menu' });
}, 180_000);
