/** The steps of a browser session. They affect only the agent's own window, never the owner's keyboard or mouse. */
import { inTime } from '../../foundation/in-time.ts';
import { textOrJson } from '../../foundation/outside-values.ts';
import { cut } from '../../shared/cut.ts';
import { isWebAddress } from '../../shared/web-address.ts';
import { shell, type PageInput, type Picture, type ShellPage } from '../../shell/index.ts';
import { sleep } from './cancellable.ts';
import { browserOf, type ControlBrowser } from './control-browser.ts';
import type { LiveSession } from './live-sessions.ts';
import { newSnapshotId, shotForm, shotResult, SOURCE } from './snapshot-result.ts';
import {
  clickScript,
  fillScript,
  snapshotScript,
  type PageAnswer,
  type PageSnapshot,
} from './page-functions.ts';

type Payload = Record<string, unknown>;
type Modifier = NonNullable<(PageInput & { type: 'key' })['modifiers']>[number];

/** How long a page may take to answer. A page that hangs must not use up the whole time of the step. */
const ANSWER_MS = 8000;

const modifierNames: Record<string, Modifier> = { ctrl: 'Control', shift: 'Shift', alt: 'Alt', meta: 'Meta' };
const keyNames: Record<string, string> = {
  enter: 'Return',
  esc: 'Escape',
  escape: 'Escape',
  backspace: 'Backspace',
  tab: 'Tab',
  space: 'Space',
  delete: 'Delete',
  up: 'Up',
  down: 'Down',
  left: 'Left',
  right: 'Right',
  pageup: 'PageUp',
  pagedown: 'PageDown',
  home: 'Home',
  end: 'End',
};

const normalizeKey = (key: string) => keyNames[key.toLowerCase()] ?? key;

export async function browserStep(
  session: LiveSession,
  payload: Payload,
  signal: AbortSignal,
): Promise<object> {
  const browser = browserOf(session);
  if (!browser) throw new Error('control browser window closed');
  const { page } = browser;
  const op = textOrJson(payload['op']);
  const pause = (ms: number) => sleep(ms, signal);
  /** Sends input to the page, unless the step has ended: the agent wouldn't expect the input any more. */
  const give = async (event: PageInput) => {
    signal.throwIfAborted();
    await page.input(event);
  };

  switch (op) {
    case 'navigate': {
      const address = textOrJson(payload['url']);
      if (!isWebAddress(address)) throw new Error('only http(s) urls');
      const outcome = await page.load(address);
      if (!outcome.loaded) throw new Error(`load failed: ${outcome.reason}`);
      await pause(600);
      return { done: true, url: page.address, title: titleOf(browser) };
    }
    case 'screenshot': {
      await pause(250);
      const seen = { url: page.address, title: titleOf(browser), observed_at: now(), source: SOURCE };
      const shot = await capture(browser);
      if (shot.ok) return shotResult(shot.image, seen);
      return { done: true, screenshot_unavailable: true, screenshot_error: shot.error, ...seen };
    }
    case 'snapshot':
      await pause(300);
      return snapshot(session, browser);
    case 'wait':
      await pause(1200);
      return { done: true };
  }

  await untilItAnswers(page);
  signal.throwIfAborted();
  switch (op) {
    case 'click_element':
    case 'type_element':
      return useElement(session, page, op, payload, pause);
    case 'click':
    case 'double_click':
    case 'right_click': {
      const place = imageToView(await viewOf(browser), payload);
      const [button, count] =
        op === 'right_click' ? (['right', 1] as const) : (['left', op === 'click' ? 1 : 2] as const);
      await give({ type: 'click', ...place, button, count });
      await pause(450);
      return { done: true, url: page.address };
    }
    case 'type':
      for (const text of textOrJson(payload['text'])) {
        await give({ type: 'text', text });
        await pause(14);
      }
      return { done: true };
    case 'key':
      await give(keyOf(textOrJson(payload['keys'])));
      await pause(250);
      return { done: true };
    case 'scroll': {
      const { width, height } = await viewOf(browser);
      const middle = { x: Math.round(width / 2), y: Math.round(height / 2) };
      await give({ type: 'wheel', ...middle, down: -(Number(payload['amount']) || -400) });
      await pause(350);
      return { done: true };
    }
    case 'back':
      browser.goBack();
      await pause(500);
      return { done: true, url: page.address };
    default:
      throw new Error(`unknown browser op: ${op}`);
  }
}

async function snapshot({ facts }: LiveSession, browser: ControlBrowser) {
  const snapshot_id = newSnapshotId();
  facts.last_snapshot_id = snapshot_id;
  const read = await readPage(browser.page, snapshot_id);
  const shot = await capture(browser);
  const { page } = read;
  const look = {
    done: true,
    snapshot_id,
    observed_at: now(),
    source: SOURCE,
    dom_unavailable: !read.ok,
    screenshot_unavailable: !shot.ok,
    elements: page.elements ?? [],
    text: page.text ?? '',
    title: page.title || titleOf(browser),
    url: page.url || browser.page.address,
    scroll_y: page.scroll_y ?? null,
    doc_height: page.doc_height ?? null,
    at_bottom: page.at_bottom ?? null,
    ...(!read.ok && { dom_error: read.error }),
  };
  return shot.ok ? shotResult(shot.image, look) : { ...look, screenshot_error: shot.error };
}

type PageRead = { ok: true; page: PageSnapshot } | { ok: false; page: Partial<PageSnapshot>; error: string };

async function readPage(page: ShellPage, snapshotId: string): Promise<PageRead> {
  try {
    const answer = await inTime(
      ANSWER_MS,
      page.run(snapshotScript(snapshotId)).then((value) => ({ value })),
    );
    if (!answer) return { ok: false, page: {}, error: 'the page does not answer' };
    if (!answer.value || typeof answer.value !== 'object')
      return { ok: false, page: {}, error: 'page script returned nothing' };
    return { ok: true, page: answer.value as PageSnapshot };
  } catch (failure) {
    return { ok: false, page: {}, error: cut((failure as Error).message, 300) };
  }
}

/** Takes a picture of the page, but not of a minimised window: none would come, and later requests would be blocked. */
async function capture({
  window,
  page,
}: ControlBrowser): Promise<{ ok: true; image: Picture } | { ok: false; error: string }> {
  try {
    if (await window.isMinimisedByNow()) return { ok: false, error: 'the window is minimised' };
    const bytes = await inTime(ANSWER_MS, page.picture());
    if (!bytes) return { ok: false, error: 'the page does not answer' };
    if (!bytes.length) return { ok: false, error: 'captured an empty image' };
    return { ok: true, image: await shell.fitPicture(bytes, shotForm) };
  } catch (failure) {
    return { ok: false, error: cut((failure as Error).message, 300) };
  }
}

async function useElement(
  { facts }: LiveSession,
  page: ShellPage,
  op: 'click_element' | 'type_element',
  { element_index, snapshot_id, text, submit }: Payload,
  pause: (ms: number) => Promise<void>,
) {
  const lookId = textOrJson(snapshot_id) || facts.last_snapshot_id;
  const index = Number.isInteger(element_index) ? Number(element_index) : null;
  const script =
    op === 'click_element'
      ? clickScript(index, lookId)
      : fillScript(index, textOrJson(text), submit === true, lookId);
  const answer = (await page.run(script, { asGesture: true }).catch((failure: Error) => {
    throw new Error(`${op} failed: ${cut(failure.message, 200)}`);
  })) as PageAnswer | undefined;
  if (answer?.stale_observation) {
    const { stale_observation, detail } = answer;
    return {
      done: false,
      stale_observation,
      code: 'stale_observation',
      detail,
      snapshot_id: lookId,
      url: page.address,
    };
  }
  if (!answer?.ok) throw new Error(answer?.detail || `${op} failed`);
  await pause(700);
  return { done: true, detail: answer.detail, url: page.address, snapshot_id: lookId };
}

/** Checks that the page answers. A page that hangs would handle a click long after the step has failed. */
async function untilItAnswers(page: ShellPage) {
  if (!(await inTime(ANSWER_MS, page.run('true')))) throw new Error('the page does not answer');
}

/** The page's present size, since the owner may have resized the window. */
async function viewOf({ page, size }: ControlBrowser) {
  const [width, height] = ((await page.run('[innerWidth, innerHeight]')) ?? []) as number[];
  return { width: width || size.width, height: height || size.height };
}

function imageToView({ width, height }: { width: number; height: number }, { fx, fy }: Payload) {
  return { x: Math.round((Number(fx) || 0) * width), y: Math.round((Number(fy) || 0) * height) };
}

function keyOf(keys: string): PageInput {
  const parts = keys
    .split('+')
    .map((part) => part.trim())
    .filter(Boolean);
  const isModifier = (part: string) => Object.hasOwn(modifierNames, part.toLowerCase());
  const main = parts.find((part) => !isModifier(part)) ?? parts[0];
  if (!main) throw new Error('no keys were given');
  const modifiers = parts.filter(isModifier).map((part) => modifierNames[part.toLowerCase()]!);
  return { type: 'key', key: normalizeKey(main), modifiers };
}

const titleOf = ({ page, title }: ControlBrowser) => page.title || title;
const now = () => new Date().toISOString();
