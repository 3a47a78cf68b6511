import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { CrashEntry } from '../../app/src/shared/records/problem.ts';
import { version } from '../../package.json';
import { practiceAccounts } from '../../practice-platform/index.ts';
import { openApp, type Journey } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { processesOn } from '../support/processes.ts';

const { email } = practiceAccounts[0]!;
const reports = 'POST /api/desktop/crash-reports';

const problems = async ({ qv2 }: Journey) => (await qv2.crashList()).entries;

const failInPage = ({ page }: Journey, messages: string[]) =>
  page.evaluate((all) => all.forEach((message) => void Promise.reject(new Error(message))), messages);

const numbered = (name: string, count: number) =>
  Array.from({ length: count }, (_, at) => `${name} ${at + 1}`);

test('a failure in the minified script is noted with the files and functions of the source', async () => {
  const app = await openApp({ pageMayFail: true });
  await app.mainView();
  await app.page.evaluate(`setTimeout(() => {
    document.querySelectorAll = null;
    try { desktopTheme.set('dark'); } finally { delete document.querySelectorAll; }
  })`);
  await expect
    .poll(() => problems(app))
    .toMatchObject([
      {
        stack: expect.stringMatching(
          /at paintPicker \(app\/src\/renderer\/controls\/theme-choice\.ts:\d+:\d+\)/,
        ),
        where: expect.stringMatching(/^theme-choice\.ts:\d+$/),
      },
    ]);
});

test('errors of the page are recorded without private data, at most twelve a minute, and sent only on request', async () => {
  const first = await openApp({ pageMayFail: true });
  const { platform, computer } = first;
  await first.mainView();
  expect(await first.qv2.crashSend()).toEqual({ ok: false, reason: 'nothing_to_send' });

  const secrets = `${computer.home}/offer.pdf ${email} authorization: bearer abc ${platform.sessionToken(email)}`;
  await first.page.evaluate((message) => {
    setTimeout(() => {
      throw new Error(message);
    });
  }, secrets);
  const clean = '~/offer.pdf <email> authorization: <redacted> <redacted>';
  await expect
    .poll(() => problems(first))
    .toMatchObject([
      {
        kind: 'window_error',
        message: `Uncaught Error: ${clean}`,
        stack: expect.stringContaining(clean),
        version,
      },
    ]);

  await failInPage(first, numbered('early', 11));
  await expect.poll(() => problems(first)).toHaveLength(12);
  await first.qv2.reportError({ message: 'the thirteenth' });
  expect((await problems(first))[0]).toMatchObject({ message: 'early 11', where: 'promise' });

  await first.quit();
  const app = await openApp({ platform, computer, pageMayFail: true });
  await app.mainView();
  await failInPage(app, numbered('late', 10));
  await expect.poll(() => problems(app)).toHaveLength(22);
  expect(platform.requests(reports)).toEqual([]);
  expect(await app.qv2.crashSend('It froze')).toEqual({ ok: true, id: 'report-1', entries: 20 });
  expect(platform.requests(reports)[0]?.body).toEqual({
    device_id: (await app.qv2.appInfo()).device_id,
    app: expect.objectContaining({ version, locale: 'en', running_source: 'checkout', loader_version: '0' }),
    entries: (await problems(app)).slice(0, 20),
    note: 'It froze',
  });

  platform.answer(reports, { status: 404, times: 1 });
  expect(await app.qv2.crashSend()).toMatchObject({ ok: false, reason: 'server_too_old' });
  platform.answer(reports, { cut: true, times: 1 });
  expect(await app.qv2.crashSend()).toMatchObject({ ok: false, reason: 'failed' });
  await Promise.all([app.page.waitForEvent('load'), app.page.evaluate('void qv2.disconnect()')]);
  expect(await app.qv2.crashSend()).toEqual({ ok: false, reason: 'not_connected' });
  await app.qv2.crashClear();
  expect(await app.qv2.crashSend()).toEqual({ ok: false, reason: 'nothing_to_send' });
});

test('diagnostics, update state and release notes need no platform, and hold no secret', async () => {
  const app = await openApp();
  const { platform, computer, qv2 } = app;
  await app.mainView();
  await expect.poll(async () => (await qv2.appInfo()).device_id).not.toBe('');
  const local_mcp_custom = [{ name: 'books', command: 'books', env: { BOOKS_KEY: 'key-of-the-books' } }];
  computer.changeSettings({ local_mcp_custom });
  platform.answer('* /{everything*}', { never: true });

  const record = await qv2.diagnostics();
  expect(record).toMatchObject({
    app: { version },
    api_base: platform.address,
    user_data: computer.profile,
    device: { id: (await qv2.appInfo()).device_id, revoked: false },
    session: { has_secret: true },
    permissions: { mode: 'ask' },
    journal: { claimed: 0, executing: 0, result_pending: 0, pending_stops: 0 },
  });
  for (const secret of [platform.sessionToken(email), 'BOOKS_KEY', 'key-of-the-books']) {
    expect(JSON.stringify(record)).not.toContain(secret);
  }

  expect(await qv2.updateCheck()).toMatchObject({ phase: 'unsupported', running_version: version });
  const { notes, notes_by_language } = await qv2.releaseNotes();
  expect(notes).not.toEqual([]);
  expect(notes_by_language?.['he']).toHaveLength(notes.length);
});

test.skipIf(!hasPracticeDesktop)(
  'a page whose process was killed reloads up to three times a minute, then on a click; so does a window',
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env });
    const { platform, computer } = app;
    // Playwright loses a page whose process ends, so the requests to the platform show that the new page has started.
    const starts = () => platform.requests('GET /api/agents/businesses').length;
    async function pageStartsAfter(step: () => void) {
      const before = starts();
      step();
      await expect.poll(starts).toBeGreaterThan(before);
    }
    await app.mainView();
    // this hidden window starts a little later, and the first `killPage` has to end its page too
    await app.pageOf('launcher');
    // spares the oldest process, which belongs to the main window itself, not to the page in it
    const killPage = () =>
      renderers(app)
        .slice(0, -1)
        .forEach((pid) => process.kill(pid, 'SIGKILL'));

    for (let time = 0; time < 3; time++) await pageStartsAfter(killPage);
    expect(desktop.notices.shown).toEqual([]);
    killPage();
    await expect
      .poll(() => desktop.notices.shown)
      .toMatchObject([{ body: expect.stringContaining('keeps crashing') }]);
    await pageStartsAfter(desktop.notices.shown[0]!.click);

    const lines = readFileSync(join(computer.profile, 'crash-log.jsonl'), 'utf8').trim().split('\n');
    const entries = lines.map((line) => JSON.parse(line) as CrashEntry);
    const killed = { kind: 'window_gone', message: 'the window process ended: killed (exit 9)' };
    // the launcher is killed too, and on a slow machine sometimes a window that shows no page
    expect(entries).toMatchObject(entries.map(() => killed));
    expect(entries.filter(({ where }) => where === 'main-window/index.html')).toHaveLength(4);

    for (const pid of renderers(app)) process.kill(pid, 'SIGKILL');
    // the window of the killed page disappears at once, and is closed a little later
    const inSight = async () => (await desktop.windows()).filter(({ minimised }) => !minimised);
    await expect.poll(inSight).toEqual([]);
    await pageStartsAfter(() => void desktop.tray.click());
    await expect.poll(inSight).toMatchObject([{ title: 'Zevovozo', maximised: true }]);
  },
);

/** The browser's page processes, newest first. A window's own process starts before that of the page in it. */
function renderers({ computer }: Journey): number[] {
  return processesOn(computer.profile)
    .map(({ pid, command }) => ({ pid, number: Number(/--renderer-client-id=(\d+)/.exec(command)?.[1]) }))
    .filter(({ number }) => number)
    .sort((one, other) => other.number - one.number)
    .map(({ pid }) => pid);
}
