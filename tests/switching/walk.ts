// One capture from beginning to end, started as an owner does, for `tools/walk-capture.mjs`.
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { barAddress } from '../../app/src/shared/records/capture.ts';
import type { KeptCapture } from '../../practice-platform/captures/area.ts';
import { mailSecrets } from '../../practice-platform/old-app/mail-pages.ts';
import { startOldApplication } from '../../practice-platform/old-app/application.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { until } from '../support/until.ts';
import { applications } from './applications/index.ts';
import { digestOf, type RunningApplication } from './applications/application.ts';
import { enter, openPanel, pageAt, start } from './capture.ts';
import { changedRows, listsOf, longestOf, pagesOf } from './walk-report.ts';

interface Wish {
  /**
   * One of `applications`, or the address of an application that already runs. If missing, the practice application is
   * captured.
   */
  name?: string;
  user?: string;
  password?: string;
  /** The folder with the npm packages that the application needs. */
  modules?: string;
  /** The database file of an application that is already running. */
  file?: string;
  /** Texts that must never reach the platform, besides the password: "one,two". */
  secrets?: string;
  /** The page to start at, instead of the first one. */
  from?: string;
  /** Settings of the capture that differ from the usual ones, as JSON: `{"probe":false}` only follows links. */
  settings?: string;
  /** Ends the walk and reports after this many minutes, even if the capture hasn't ended. */
  minutes?: string;
}

/** The walk prints each pause of the capture and resumes it, but gives up after this many. */
const MOST_STOPS = 20;

/** A free port, since several people may run this at once. */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  server.close();
  return port;
}

async function practiceApplication(): Promise<RunningApplication> {
  const old = await startOldApplication();
  return {
    address: `${old.address}/returned`,
    ...{ user: '', password: '', secrets: Object.values(mailSecrets), marks: /^$/ },
    menus: { pages: ['/'], links: 'nav a' },
    rows: async () => new Map([['writes', old.writes()]]),
    stop: () => old.stop(),
  };
}

const runningAlready = ({
  name = '',
  user = '',
  password = '',
  file,
  secrets = '',
}: Wish): RunningApplication => ({
  ...{
    address: name,
    user,
    password,
    secrets: [password, ...secrets.split(',')].filter(Boolean),
    marks: /^$/,
  },
  // links of the page that is open, since opening the first page again might sign out
  menus: { pages: [''], links: ':is(nav, [role=navigation]) a' },
  rows: async () => new Map(file ? [[file, [digestOf(file)]]] : []),
  stop: async () => {},
});

export async function walk(wish: Wish): Promise<boolean> {
  const { name = '', settings = '{}', modules = '' } = wish;
  const folder = mkdtempSync(join(tmpdir(), 'walk-'));
  const old = await (applications[name]
    ? applications[name].begin(folder, await freePort(), modules)
    : name
      ? runningAlready(wish)
      : practiceApplication());
  const app = await startPracticeApp({ env: { DRIVEN_CAPTURE: settings } });
  try {
    await app.mainView();
    await openPanel(app);
    const { bar, source } = await enter(app, old.address);
    await signIn(source, old);
    await pause(3000);
    const menu = await menuOf(source, old);
    if (wish.from) {
      const page = new URL(wish.from, old.address).href;
      await source.evaluate((address) => void (location.href = address), page);
      await source.waitForURL(page);
      await pause(3000);
    }
    const captures = await app.platform.area('captures');
    captures.watchFor(old.secrets);
    const before = await old.rows();
    const began = Date.now();
    // once the app knows that the application can't be captured, it says so and has no button to start
    if (await bar.locator('#bar-primary').isVisible()) await start(bar);
    const capture = await startedCapture(app, bar);
    if (typeof capture === 'string') {
      console.log(`It can’t begin: ${capture}`);
      return false;
    }
    const stops: string[] = [];
    const isLate = () => minutesSince(began) >= Number(wish.minutes ?? Infinity);
    /** Seconds that the capture spent in each phase and on each page. */
    const seconds: Record<string, number> = {};
    for (let told = began; capture.status !== 'completed' && stops.length < MOST_STOPS && !isLate();) {
      await pause(1000);
      const now = await app.qv2.switching.status();
      for (const one of [now.phase, now.current]) if (one) seconds[one] = (seconds[one] ?? 0) + 1;
      if (Date.now() - told > 60_000) {
        told = Date.now();
        const { queued, captured, probes, current } = now;
        const done = `${captured} screens, ${probes} clicks, ${queued} waiting`;
        console.log(`${minutesSince(began)} min: ${done}, now ${current}`);
      }
      if (capture.status !== 'paused') continue;
      const barNow = await pageAt(app, barAddress);
      const { last_error } = await app.qv2.switching.status();
      stops.push(`${last_error}: ${await barNow.locator('#bar-error').innerText()}`);
      console.log(`Stopped: ${stops.at(-1)}`);
      await start(barNow);
      await pause(5000);
    }
    const { probes, writesBlocked, warnings } = capture.stats;
    const changed = changedRows(before, await old.rows(), old.marks);
    keepSent(capture, name);
    const report = {
      minutes: minutesSince(began),
      ...{ status: capture.status, screens: capture.screens.size, probes, writesBlocked, stops },
      ...pagesOf(capture, menu),
      lists: listsOf(capture),
      changed,
      secrets: captures.told(),
      warnings,
      took: longestOf(seconds),
    };
    mkdirSync('.local/walks', { recursive: true });
    writeFileSync(
      `.local/walks/${name.replace(/\W+/g, '-') || 'practice'}.json`,
      JSON.stringify(report, null, 2),
    );
    console.log(JSON.stringify(report, null, 1));
    return capture.status === 'completed' && !stops.length && !changed.length && !report.secrets.length;
  } finally {
    await app.stop();
    await old.stop();
    // some of the application's programs may still be writing
    rmSync(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 200 });
  }
}

function keepSent({ screens, network }: KeptCapture, name: string) {
  const folder = `.local/walks/${name.replace(/\W+/g, '-') || 'practice'}`;
  mkdirSync(folder, { recursive: true });
  writeFileSync(`${folder}/network.json`, JSON.stringify(network, null, 1));
  for (const [at, { meta, files }] of [...screens.values()].entries()) {
    const place = `${folder}/${String(at).padStart(3, '0')}`;
    writeFileSync(`${place}.json`, JSON.stringify(meta, null, 1));
    for (const [part, { type, data }] of Object.entries(files))
      writeFileSync(`${place}-${part}.${type.split('/')[1] ?? 'txt'}`, data);
  }
}

const minutesSince = (began: number) => Math.round((Date.now() - began) / 6000) / 10;

async function signIn(page: Page, { user, password }: RunningApplication) {
  await page.waitForLoadState('load');
  const hasForm = () => page.locator('input[type=password]').count();
  if (user && !(await hasForm()))
    await page
      .getByRole('link', { name: /^(?:sign|log) ?in$/i })
      .first()
      .click();
  if (user) await page.locator('input[type=password]').first().waitFor({ state: 'attached' });
  // scripts may still replace the fields, which would empty them
  await page.waitForLoadState('networkidle', { timeout: 10_000 }).catch(() => {});
  // the server may take longer than usual to open the first page
  const opened = user ? page.waitForEvent('load').catch(() => {}) : undefined;
  // sets the values by script: typed keys go to the page that has the focus, which Playwright can't move
  await page.evaluate(
    (given) => {
      const secrets = [...document.querySelectorAll<HTMLInputElement>('input[type=password]')];
      const secret = secrets.find((one) => one.checkVisibility()) ?? secrets[0];
      const name = secret?.form?.querySelector<HTMLInputElement>(
        ':is(input:not([type]), input[type=text], input[type=email])[name]',
      );
      if (!secret || !name || !given.user) return;
      name.value = given.user;
      secret.value = given.password;
      const button = secret.form!.querySelector<HTMLElement>('[type=submit]');
      secret.form!.requestSubmit(button);
    },
    { user, password },
  );
  await opened;
  if (user && (await hasForm()))
    console.log(
      'The page still asks for a password. If nobody is signed in, give the sign-in page’s address.',
    );
}

/** The links in the application's own menus, including those that open only while the pointer is on them. */
async function menuOf(page: Page, { menus, address }: RunningApplication): Promise<string[]> {
  if ('entries' in menus) return menus.entries.map((entry) => new URL(entry, address).href);
  await page.waitForLoadState('load');
  const found = await page.evaluate(async ({ pages, links }) => {
    const all: string[] = [];
    for (const path of pages) {
      const text = path && (await (await fetch(path)).text());
      const there = path ? new DOMParser().parseFromString(text, 'text/html') : document;
      for (const link of there.querySelectorAll(links)) {
        const written = link.getAttribute('href') ?? '#';
        if (!written.startsWith('#')) all.push(new URL(written, new URL(path, location.href)).href);
      }
    }
    return all;
  }, menus);
  const { origin } = new URL(address);
  return [...new Set(found.map((one) => one.replace(/#.*/s, '')))].filter((one) =>
    one.startsWith(`${origin}/`),
  );
}

/**
 * Returns the capture once it has started. If it can't start, returns the reason that the bar above the application
 * gives.
 */
async function startedCapture(
  { platform }: Awaited<ReturnType<typeof startPracticeApp>>,
  bar: Page,
): Promise<KeptCapture | string> {
  const { captures } = await platform.area('captures');
  let refusal = '';
  const hasBegun = async () =>
    captures().length > 0 || (refusal = await bar.locator('#bar-error').innerText());
  await until('the capture to begin', hasBegun, 60_000);
  return captures()[0] ?? refusal;
}
