// Makes every change that a view offers, and leaves the view before the platform has answered. It takes an hour, so
// only `QV_EVERY_CHANGE=1` runs it. `QV_SCREENS=api_keys,ideas` tests only these screens.
import { expect, test } from 'vitest';
import type { ScreenName } from '../../app/src/renderer/screens/registry.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { builtScreens, openScreen } from '../support/screens.ts';
import { reloadPage, switchTo } from '../support/sidebar.ts';

const HOME = 'Olive Street Bakery';
const ELSEWHERE = 'Levi Garden Design';
const HELD_MS = 3000;
const DIALOG = 'dialog[open]';
const CONTROL = '#embed-host button:enabled:visible:not([role=tab], [aria-haspopup], nav *)';

type Sent = ReturnType<Journey['platform']['requests']>[number];

const isChange = ({ method, path }: Sent) => method !== 'GET' && !path.startsWith('/api/desktop/');
const signOf = ({ method, path, body }: Sent) => `${method} ${path} ${JSON.stringify(body) ?? ''}`;

test.runIf(process.env.QV_EVERY_CHANGE).each(builtScreens())(
  'every change that %s starts is made once and in its own business, even if the owner has left',
  { timeout: 1_800_000 },
  async (name) => expect(await tryEach(await sharedApp(), name)).toEqual([]),
);

async function tryEach(app: Journey, name: ScreenName): Promise<string[]> {
  const { page, platform } = app;
  const findings: string[] = [];
  const changes = () => platform.requests().filter(isChange);

  /** Changes that the app sends merely because a view is opened and left. */
  const usual = new Set<string>();
  for (const business of [ELSEWHERE, HOME]) {
    await switchTo(app, business);
    await openScreen(app, name);
    await page.waitForTimeout(1000);
  }
  for (const one of changes()) usual.add(`${one.method} ${one.path}`);

  const tried = new Set<string>();
  for (let turn = 0; ; turn++) {
    await openScreen(app, name);
    await page.waitForTimeout(300);
    const controls = page.locator(CONTROL);
    const names = await controls.evaluateAll((all) =>
      all.map((one) => {
        const said = (one.ariaLabel || one.textContent).trim().replaceAll(/\d+/g, '');
        // only a control that is a whole card, such as a row of a list, has such a long name; of those with the same
        // CSS class, one is enough
        return said.length > 40 ? one.className : said;
      }),
    );
    const at = names.findIndex((one) => !tried.has(one));
    if (at < 0) return findings;
    const what = names[at]!;
    tried.add(what);

    const before = changes().length;
    const begun = () =>
      changes()
        .slice(before)
        .filter(({ method, path }) => !usual.has(`${method} ${path}`));
    const letGo = ['POST', 'PUT', 'PATCH', 'DELETE'].map((method) =>
      platform.answer(`${method} /api/{rest*}`, { delay: HELD_MS }),
    );
    await controls
      .nth(at)
      .click({ timeout: 2000 })
      .catch(() => {});
    await page.waitForTimeout(400);
    if (!begun().length) await sendForm(app);
    if (begun().length) {
      // every second time switches businesses instead of reloading, unless an open dialog covers the control for that
      if (turn % 2 || (await page.locator(DIALOG).count())) await reloadPage(app);
      else await switchTo(app, ELSEWHERE);
      await page.waitForTimeout(HELD_MS + 1500);
      letGo.forEach((takeBack) => takeBack());
      const all = begun();
      for (const sign of new Set(all.map(signOf))) {
        const same = all.filter((one) => signOf(one) === sign);
        if (same.length > 1) findings.push(`"${what}" ×${same.length}: ${sign}`);
      }
      for (const one of all)
        if (one.businessId && !['business-bakery', 'default'].includes(one.businessId))
          findings.push(`"${what}" in ${one.businessId}: ${signOf(one)}`);
      const asked = await page.getByRole('dialog', { name: 'This may already be done' }).count();
      if (asked) findings.push(`"${what}": asks by itself`);
      console.log(name, what, all.map(({ method, path }) => `${method} ${path}`).join());
    }
    letGo.forEach((takeBack) => takeBack());
    await page.keyboard.press('Escape');
    if (await page.locator(DIALOG).count()) await reloadPage(app);
    await switchTo(app, HOME);
  }
}

/** Fills in each empty field and sends the form. */
async function sendForm({ page }: Journey) {
  const dialog = page.locator(DIALOG).last();
  const box = (await dialog.count()) ? dialog : page.locator('#embed-host');
  const empty = 'textarea, input:is([type=text], [type=email], [type=url], :not([type]))';
  for (const field of (await box.locator(`:is(${empty}):visible`).all()).slice(0, 12)) {
    if (await field.inputValue().catch(() => 'gone')) continue;
    const type = await field.getAttribute('type').catch(() => '');
    const words = { email: 'priya@example.com', url: 'https://example.com' }[type ?? ''] ?? 'Rye bread';
    await field.fill(words, { timeout: 500 }).catch(() => {});
  }
  const ways = box.locator(':is([type=submit], .primary, .danger, .modal-actions button):enabled:visible');
  await ways
    .last()
    .click({ timeout: 1000 })
    .catch(() => {});
  await page.waitForTimeout(400);
}
