// Captures a web application that really saves changes: from entering its address to the review of its saved screens.
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { barAddress } from '../../app/src/shared/records/capture.ts';
import { startOldApplication, type OldApplication } from '../../practice-platform/old-app/application.ts';
import { practiceAccounts, startPracticePlatform } from '../../practice-platform/index.ts';
import { openAgent } from '../support/chat.ts';
import { holdNext } from '../support/gate.ts';
import { openApp, sharedApp, type Journey } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { becomeOwner } from '../support/screens.ts';
import { until } from '../support/until.ts';
import { enter, LONG, openPanel, pageAt, signIn, start } from './capture.ts';

async function startOld() {
  const application = await startOldApplication();
  onTestFinished(application.stop);
  return application;
}

const says = ({ page }: Journey, text: string | RegExp) =>
  page.locator('.sw-status', { hasText: text }).waitFor({ timeout: 90_000 });

/** Requests that changed something in the old application, without sign-ins. */
const changes = (old: OldApplication) => old.writes().filter((one) => !/\/(?:sign-in|confirm)$/.test(one));

async function captureOf({ platform }: Journey) {
  const [capture] = (await platform.area('captures')).captures();
  return capture!;
}
const titles = async (app: Journey) =>
  [...(await captureOf(app)).screens.values()]
    .filter(({ meta }) => meta['state'] === 'page')
    .map(({ meta }) => String(meta['title']).split(' – ')[0]);

test('the owner signs in, starts, and finds every screen on the platform; nothing was written and no secret told', async () => {
  const old = await startOld();
  const app = await sharedApp();
  await openPanel(app);
  await app.page.fill('#sw-address', `${old.address}/corner?token=abc`);
  await app.page.click('.sw-form button');
  await app.text('.sw-error').toContain('without passwords');

  await app.page.fill('#sw-address', 'http://127.0.0.1:47999/');
  await app.page.click('.sw-form button');
  const deadBar = await pageAt(app, barAddress);
  await expect.poll(() => deadBar.locator('#bar-error').innerText(), LONG).toContain('could not load');
  await deadBar.locator('#bar-stop:enabled').click();
  await until('the window to close', () => deadBar.isClosed());
  await app.page.locator('#sw-address').waitFor(LONG);

  const { bar, source } = await enter(app, `${old.address}/corner`);
  await source.locator('[name=password]').waitFor();
  await start(bar);
  await expect.poll(() => bar.locator('#bar-error').innerText()).toContain('sign-in');
  await source.click('text=partner account');
  await source.click('text=Continue as Dana'); // the partner's site leads back with a sign-in code in the address
  await source.getByText('Nine orders').waitFor();
  await source.evaluate((address) => void (location.href = address), `${old.address}/customers/101`);
  await source.waitForURL(/customers.101/);
  await source.evaluate((address) => void (location.href = address), `${old.address}/corner`);
  await source.waitForURL(/corner/);
  await start(bar);
  await says(app, 'Capture ready for review');
  const unsaved = 'Object.keys(localStorage).filter((key) => key.startsWith("typed:"))';
  // the form no longer keeps the address as unsaved text
  await expect.poll(() => app.page.evaluate(unsaved)).toEqual([]);
  expect(await titles(app)).toEqual(['Prices', 'Contact']);
  expect((await captureOf(app)).status).toBe('completed');
  expect(changes(old)).toEqual([]);
  const cards = app.page.locator('.sw-card');
  await expect.poll(() => cards.count()).toBe(2);
  await app.page.getByRole('button', { name: 'Enlarge' }).click();
  await app.text('.sw-enlarged-foot [role=status]').toBe('2 / 2');
  await app.page.keyboard.press('ArrowLeft');
  await app.text('.sw-enlarged-foot [role=status]').toBe('1 / 2');
}, 180_000);

test('if the session ends while a write is held back, the capture continues after a new sign-in, and nothing is sent', async () => {
  const old = await startOld();
  const app = await sharedApp();
  await openPanel(app);
  const { bar, source } = await enter(app, `${old.address}/corner`);
  await signIn(source, `${old.address}/corner`);
  await source.evaluate((address) => void (location.href = address), `${old.address}/outbox`);
  await source.waitForURL(/outbox/);
  // before the capture starts, the window is an ordinary browser, which may send changes
  await expect.poll(() => changes(old).length).toBe(1);
  await start(bar);
  await until('the first screen', async () => (await titles(app).catch(() => [])).length, 60_000);
  old.endSession();
  await expect.poll(() => bar.locator('#bar-primary').innerText(), LONG).toBe('Sign in again');
  await app.text('.sw-steps + .sw-error').toContain('sign-in');
  await start(bar);
  await until('the window to be made anew', () => source.isClosed());
  const again = await pageAt(app, old.address);
  const newBar = await pageAt(app, barAddress);
  await signIn(again, `${old.address}/corner`);
  await start(newBar);
  await says(app, /ready for review|saved with gaps/);
  expect(await titles(app)).toEqual(['Delivery notes', 'Archive']);
  expect(changes(old)).toHaveLength(1);
  const refused = (await captureOf(app)).network.filter(
    ({ resource_type }) => resource_type === 'BlockedWrite',
  );
  expect(refused.map(({ url }) => url)).toContain(`${old.address}/api/delivery-notes`);
}, 180_000);

test.each([
  ['renews its sign-in by writing', '/renewing'],
  ['has its sign-in in its addresses', '/by-address/enter'],
])(
  'if an application %s, the owner is told that it can’t be captured, and its sign-in stays valid',
  async (_, path) => {
    const old = await startOld();
    const app = await sharedApp();
    await openPanel(app);
    const { bar, source } = await enter(app, `${old.address}/returned`);
    await source.getByText('Nine orders').waitFor();
    await source.evaluate((address) => void (location.href = address), old.address + path);
    await source.getByText('Good morning, Dana').waitFor();
    await expect.poll(() => bar.locator('#bar-error').innerText(), LONG).toContain('can’t be captured');
    // the bar offers no button to start the capture, and the panel accepts another address
    await expect
      .poll(() => bar.locator('main').innerText())
      .toMatch(/^This app can’t be captured.*\s+Cancel$/);
    await app.text('.sw-steps + .sw-error').toContain('can’t be captured');
    await app.page.locator('#sw-address:enabled').waitFor();
    await expect.poll(() => app.page.getByRole('button', { name: 'start scan' }).count()).toBe(0);
    await expect.poll(() => source.locator('#greeting').innerText()).toBe('Good morning, Dana');
    expect((await app.platform.area('captures')).captures()).toEqual([]);
  },
  120_000,
);

test('a platform that doesn’t answer holds nobody up: the owner is told, may leave, and the capture ends once it answers', async () => {
  const old = await startOld();
  const app = await sharedApp();
  await openPanel(app);
  // opening this address signs the owner in, without a form
  const { bar, source } = await enter(app, `${old.address}/returned`);
  await source.getByText('Nine orders').waitFor();
  const silence = app.platform.answer('* /api/switching/{rest*}', { never: true });
  await start(bar);
  await expect.poll(() => bar.locator('#bar-error').innerText(), LONG).toContain('Can’t reach Zevovozo');
  silence();
  await start(bar);
  await until('the first screen', async () => (await titles(app).catch(() => [])).length, 60_000);
  const further = app.platform.answer('* /api/switching/{rest*}', { never: true });
  await bar.locator('#bar-stop').click();
  await says(app, 'Finishing the capture…');
  await expect
    .poll(() => app.page.locator('.sw-steps + .sw-error').innerText(), LONG)
    .toContain('will finish');
  expect((await captureOf(app)).status).toBe('running');
  further();
  await says(app, 'Capture finished');
  expect((await captureOf(app)).status).toBe('stopped');
}, 180_000);

test('a sign-out while the platform makes the capture leaves none behind that its owner can’t continue', async () => {
  const old = await startOld();
  const app = await sharedApp();
  await openPanel(app);
  const { bar, source } = await enter(app, `${old.address}/returned`);
  await source.getByText('Nine orders').waitFor();
  const CAPTURES = 'POST /api/switching/captures';
  const make = holdNext(app, CAPTURES);
  await start(bar);
  await until('the request', () => app.platform.requests(CAPTURES).length);
  const signedInAgain = becomeOwner(app, practiceAccounts[0]!);
  await pause(1000); // by now the sign-out waits for the answer
  make();
  await signedInAgain;
  await openPanel(app);
  await says(app, 'Capture paused');
  expect((await app.platform.area('captures')).captures()).toHaveLength(1);
}, 120_000);

test.skipIf(!hasPracticeDesktop)(
  'a capture that stops tells the owner by a notice, which leads to the reason',
  { timeout: 180_000 },
  async () => {
    const old = await startOld();
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env });
    await app.mainView();
    await openPanel(app);
    const { bar, source } = await enter(app, `${old.address}/corner`);
    await signIn(source, `${old.address}/corner`);
    await start(bar);
    await until('the first screen', async () => (await titles(app).catch(() => [])).length, 60_000);
    old.endSession();
    const notice = () => desktop.notices.shown.find(({ title }) => title === 'Capture paused');
    await expect.poll(notice, LONG).toMatchObject({ body: 'Sign in to the app again to continue.' });
    await openAgent(app, 'agent-ben');
    notice()?.click();
    await app.text('.sw-steps + .sw-error').toContain('sign-in');
  },
);

test.skipIf(!hasPracticeDesktop)(
  'a capture that ends while the owner works elsewhere takes neither their place nor their keyboard',
  { timeout: 180_000 },
  async () => {
    const old = await startOld();
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: { ...desktop.env, DRIVEN_REAL_FOCUS: '1' } });
    await app.mainView();
    await openPanel(app);
    const { bar, source } = await enter(app, `${old.address}/returned?then=/corner`);
    await source.waitForURL(/corner/);
    await start(bar);
    await bar.locator('#bar-status', { hasText: /Scanning|Waiting/ }).waitFor(LONG);
    await bar.locator('#bar-back').click();
    await openAgent(app, 'agent-ben');
    const notice = () => desktop.notices.shown.find(({ title }) => title === 'Capture ready for review');
    await expect.poll(notice, LONG).toMatchObject({ body: new URL(old.address).host });
    await app.page.locator('#input').waitFor();
    notice()?.click();
    await says(app, /ready for review|saved with gaps/);
  },
);

test.for(['dead', 'blank', 'password'])(
  'a %s page doesn’t stop the capture: it is skipped and reported, or captured without its secret',
  { timeout: 180_000 },
  async (kind) => {
    const old = await startOld();
    const app = await sharedApp();
    await openPanel(app);
    const { bar, source } = await enter(app, `${old.address}/corner`);
    await signIn(source, `${old.address}/trouble/${kind}`);
    await start(bar);
    await says(app, /ready for review|saved with gaps/);
    const asksForPassword = kind === 'password';
    expect(await titles(app)).toEqual([
      'Before',
      ...(asksForPassword ? ['Change your password'] : []),
      'Afterwards',
    ]);
    const skipped = Object.keys((await captureOf(app)).stats['warnings'] as object).filter((one) =>
      one.startsWith('source_page_skipped'),
    );
    expect(skipped).toHaveLength(asksForPassword ? 0 : 1);
    expect(changes(old)).toEqual([]);
  },
);

test('after a kill on a page that writes in every way, nothing was written, and the capture continues after a new sign-in', async () => {
  const old = await startOld();
  const [platform, computer] = [await startPracticePlatform(), makePracticeComputer()];
  onTestFinished(async () => {
    await platform.stop();
    computer.remove();
  });
  const app = await openApp({ platform, computer });
  await app.mainView();
  await openPanel(app);
  const { bar } = await enter(app, `${old.address}/roads/rules`);
  await start(bar);
  await until('the first screen', async () => (await titles(app).catch(() => [])).length, 60_000);
  const isOnPage = () => old.received().some(({ path }) => path === '/roads');
  await until('the page that writes in every way', isOnPage, 60_000);
  await pause(1000);
  await app.kill();
  await pause(2000);
  expect(changes(old)).toEqual([]);

  const next = await openApp({ platform, computer });
  await next.mainView();
  await openPanel(next);
  await next.text('.sw-status').toBe('Capture paused');
  await next.page.getByRole('button', { name: 'Sign in again' }).click();
  const newBar = await pageAt(next, barAddress);
  const source = await pageAt(next, old.address);
  await source.evaluate((address) => void (location.href = address), `${old.address}/roads/rules`);
  await source.waitForURL(/rules/);
  await pause(500);
  const before = changes(old).length;
  await start(newBar);
  await says(next, 'Scan saved with gaps');
  expect(await titles(next)).toEqual(['Rules', 'Shift handover']);
  expect(changes(old).slice(before)).toEqual([]);
}, 240_000);

test('if the app is killed, the captured page ends before it can write again', async () => {
  const old = await startOld();
  const app = await openApp();
  await app.mainView();
  await openPanel(app);
  const { bar } = await enter(app, `${old.address}/roads/scales`);
  await until('its writes while signing in', () => changes(old).length > 1);
  await start(bar);
  await expect.poll(() => bar.locator('#bar-primary').innerText(), LONG).toBe('Pause');
  await pause(2000); // by now the requests made before have arrived
  const before = changes(old).length;
  await app.kill();
  await pause(2000);
  expect(changes(old).slice(before)).toEqual([]);
}, 180_000);
