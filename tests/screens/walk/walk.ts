// Walks through one screen and all its tabs in five passes: every call waits, every call fails, full data, changed
// data, no data. A sixth opens whatever each tab can open. The result has a line for each fault, with screen, pass and
// cause.
import { setTimeout as pause } from 'node:timers/promises';
import type { ScreenName } from '../../../app/src/renderer/screens/registry.ts';
import { speak } from '../../support/frame.ts';
import { resizeWindow } from '../../support/placed-pages.ts';
import type { PracticeApp } from '../../support/practice-app.ts';
import { answerAllCalls, becomeSecondOwner, openScreen } from '../../support/screens.ts';
import { watchLife, type Started } from './life-watch.ts';
import { prepareLook } from './look.ts';
import { walkOpenings } from './openings.ts';
import { placesOf } from './places.ts';
import { prepareWordsLook } from './words-look.ts';

/** Even on a busy machine, only a view that never finishes loading takes longer. */
const SETTLES_WITHIN_MS = 45_000;

export async function walkScreen(app: PracticeApp, name: ScreenName): Promise<string[]> {
  const first = await startWalk(app, name);
  // the calls fail before they succeed, since the app remembers answers that have arrived
  await first.held();
  await first.failed();
  await first.answered('full');
  await app.page.evaluate(`desktopTheme.set('dark')`);
  await speak(app, 'he');
  await first.answered('full, Hebrew and dark');
  await speak(app, 'en');
  await first.renewed();

  (await app.platform.area('libraries')).empty();
  await becomeSecondOwner(app);
  const second = await startWalk(app, name);
  await second.answered('empty');
  return [...first.findings, ...second.findings];
}

/**
 * Walks through the screen in these languages, but only with full data, since a language changes nothing but the words.
 */
export async function walkInLanguages(app: PracticeApp, name: ScreenName, languages: string[]) {
  let look: Look;
  if (process.env.QV_PICTURES) await resizeWindow(app, 1440, 900);
  const walk = await startWalk(app, name, (place) => look(place));
  for (const language of languages) {
    await speak(app, language);
    look = await prepareWordsLook(app.page, language);
    await walk.answered(language);
  }
  return walk.findings;
}

/** Resolves with the faults of the open view, whose name is `place`. */
type Look = (place: string) => Promise<string[]>;

/** Returns the `findings`, and functions that each visit all tabs of the screen once. They work until a reload. */
export async function startWalk(app: PracticeApp, name: ScreenName, given?: Look) {
  const { page, platform } = app;
  await page.evaluate(`desktopTheme.set('light')`);
  const life = await watchLife(page);
  const judge = given ?? (await prepareLook(page));
  const box = page.locator('#embed-host');
  const findings: string[] = [];
  let at = { pass: '', tab: '', startedBefore: 0 };

  const note = (...causes: string[]) =>
    findings.push(
      ...causes.map((cause) => `${name} (${[at.pass, at.tab].filter(Boolean).join(', tab ')}): ${cause}`),
    );
  const look = () => judge([name, at.pass, at.tab].filter(Boolean).join(' '));
  const started = async () => (await life()).slice(at.startedBefore);
  const calls = async () => (await started()).filter(({ kind }) => kind === 'call');
  const isWaiting = async () => (await calls()).some((call) => !call.hasEnded && !isStream(call));
  const painted = () =>
    page.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done))));

  async function comesTrue(holds: () => Promise<boolean>, ms = SETTLES_WITHIN_MS) {
    for (const end = Date.now() + ms; Date.now() < end; await pause(20)) if (await holds()) return true;
    return false;
  }

  async function settle() {
    const isQuiet = async () => {
      await painted();
      return !(await isWaiting()) && !(await box.locator('.load-note:visible').count());
    };
    if (!(await comesTrue(isQuiet))) note('never stops loading');
  }

  const places = placesOf(page, name, painted, (place) => (at.tab = place));

  async function pass(
    title: string,
    visit: () => Promise<void>,
    around?: { before?(): void; after?(): void; further?(): Promise<void> },
  ) {
    at = { pass: title, tab: '', startedBefore: (await life()).length };
    const knownBefore = platform.unknownRoutes().length;
    const hear = (line: { type(): string; text(): string }) => {
      // the browser reports each failed request, as for a picture, as an error, but that's no fault of the screen
      if (line.type() === 'error' && !line.text().startsWith('Failed to load resource'))
        note(`console error: ${line.text()}`);
      if (line.text().includes('was not painted')) note(line.text());
    };
    page.on('console', hear);
    await openScreen(app, name);
    await places.eachTab(visit);
    await around?.further?.();

    at.tab = '';
    around?.before?.();
    const leftAt = await page.evaluate<number>('[performance.now(), closeEmbed()][0]');
    around?.after?.();
    await settle();
    await noteWhatLives(leftAt);
    note(
      ...platform
        .unknownRoutes()
        .slice(knownBefore)
        .map((route) => `unknown route ${route}`),
    );
    page.off('console', hear);
  }

  async function noteWhatLives(leftAt: number) {
    for (const { kind, what, where, hasEnded } of await started())
      if (kind !== 'call' && !hasEnded)
        note(`${`${what} ${kind}`.trim()} alive after leaving, from ${where}`);
    for (const call of await calls())
      if (call.at >= leftAt && !isStream(call) && !isRead(call))
        note(`change after leaving, from ${call.where}: ${call.what}`);
    for (const { what, where } of (await calls()).filter(isStream)) {
      const hasClosed = async () =>
        !platform.requests().some(({ open, path }) => open && path === pathOf(what));
      if (!(await comesTrue(hasClosed, 3000))) note(`stream alive after leaving, from ${where}`);
    }
  }

  function held() {
    let release = () => {};
    const takeBack = answerAllCalls(app, { until: new Promise<void>((resolve) => (release = resolve)) });
    async function visit() {
      await painted();
      const saysSo = await box.locator(':is(.load-note, .spinner, [aria-busy=true]):visible').count();
      if ((await isWaiting()) && !at.tab && !saysSo) note('waits without saying so');
      note(...(await look()));
    }
    return pass('held', visit, { before: takeBack, after: release });
  }

  async function failed() {
    let takeBack = answerAllCalls(app, { status: 500 });
    let judged = 0;
    const sentences = box.locator('[role=alert]:visible', { hasText: /\S/ });
    const retries = box.getByRole('button', { name: /^(Try again|Retry)$/ });
    async function visit() {
      await settle();
      note(...(await look()));
      if ((await calls()).slice(judged).some(({ hasFailed }) => hasFailed)) {
        if (!(await sentences.count())) note('swallowed failure: no sentence says that a call failed');
        else if (!(await retries.count())) note('a failure without "Try again"');
        else await retryAll();
      }
      judged = (await calls()).length;
    }
    async function retryAll() {
      takeBack();
      for (let left = await retries.count(); left && (await retries.count()); left--) {
        await retries.first().click();
        await settle();
      }
      if (await sentences.count())
        note(`"Try again" left the failure standing: ${await sentences.first().innerText()}`);
      takeBack = answerAllCalls(app, { status: 500 });
    }
    await pass('failed', visit, { before: () => takeBack() });
  }

  async function answered(title: string) {
    async function visit() {
      await settle();
      note(...(await look()));
      const failures = await box.locator(':is(.fail-note, .old-note):visible').allInnerTexts();
      note(...failures.map((text) => `shows a failure: ${text}`));
    }
    await pass(title, visit, { further: () => places.eachFurtherView(visit) });
  }

  /**
   * Opens each tab while every text of the platform ends in a mark, then refreshes it without the marks: none may stay.
   */
  async function renewed() {
    let takeBack = answerAllCalls(app, { otherwise: OTHERWISE });
    const openTabs = () => box.locator('[role=tab][aria-selected=true]:visible').allInnerTexts();
    async function refresh() {
      await page.locator('#btn-embed-reload').click();
      await settle();
    }
    async function visit() {
      await settle();
      const before = await openTabs();
      takeBack();
      await refresh();
      const old = (await box.innerText()).split('\n').filter((line) => line.includes(OTHERWISE));
      // if refreshing has led back to the first tab, the texts can't be compared
      if (before.length === (await openTabs()).length)
        note(...old.slice(0, 3).map((line) => `stays old after a refresh: "${line}"`));
      takeBack = answerAllCalls(app, { otherwise: OTHERWISE });
      await refresh();
    }
    await pass('told otherwise', visit, { before: () => takeBack() });
  }

  /** Opens the dialogs, side sheets and menus of each view. */
  async function opened() {
    const met = new Set<string>();
    async function visit() {
      await settle();
      const { tab } = at;
      async function back() {
        await openScreen(app, name);
        await settle();
        const again = box.locator(`[data-tab="${tab}"]:visible`).first();
        if (tab && (await again.count())) await again.click();
        await settle();
      }
      note(...(await walkOpenings(page, { met, look, back })));
    }
    await pass('opened', visit);
  }

  return { findings, held, failed, answered, renewed, opened };
}

/** The mark at the end of the platform's texts in the pass with changed data. */
const OTHERWISE = '(otherwise)';

const isStream = ({ what }: Started) => /^\S*stream/.test(what);

const pathOf = (call: string) => /"(\/api\/[^"?]*)/.exec(call)?.[1] ?? '';

/** Whether a call reads, or tells that the owner has left. Such calls may still run after the owner has left. */
const isRead = ({ what }: Started) => what.includes('"GET"') || what.startsWith(LEAVE_IS_TOLD);
const LEAVE_IS_TOLD = 'window:leave-visit';
