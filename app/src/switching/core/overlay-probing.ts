// Captures the menus and dialogs that a screen's controls open, and what opens inside them, up to a limit.
import { withoutFragment } from '../../shared/web-address.ts';
import { inTurn, type Control } from './control-rules.ts';
import { endsScreen, pause, type Crawl, type CrawlItem, type Via } from './crawl-record.ts';
import type { KeptValues } from './kept-values.ts';
import type { KnownControls } from './known-controls.ts';
import { page, type PageCalls } from './page-calls.ts';
import { bringBack, type Pass } from './pass.ts';
import type { Queue } from './queue.ts';
import type { Report } from './report.ts';
import { isDestructiveLabel, SAFETY } from './safety.ts';
import type { CapturedScreen, ScreenCapture } from './screen-capture.ts';
import { SUB, type Seal } from './seal.ts';
import type { Settling } from './settling.ts';
import type { Trying } from './trying.ts';
import { normalizeUrl } from './url-identity.ts';

interface OverlayControl extends Control {
  swid: string;
  /** The name under which the platform is told what the control did. */
  name: string;
  /** The control's position among the controls with the same name. */
  place: number;
}

/** A menu or dialog in one of its states, whose controls are clicked one after the other. */
interface Level {
  parent: CapturedScreen;
  /** The id of the page on which the menu or dialog was opened. */
  pageId: string;
  item: CrawlItem;
  frameId: number | undefined;
  /** Hashes of the states that led here. The first was opened by a click on the page; the last is this state itself. */
  way: string[];
}

/** Whether all controls of a menu or dialog were clicked, or it closed before. */
type Ending = 'looked through' | 'gone';

export type OverlayProbing = ReturnType<typeof makeOverlayProbing>;

export function makeOverlayProbing(
  crawl: Crawl,
  report: Report,
  { exec }: PageCalls,
  seal: Seal,
  settling: Settling,
  queue: Queue,
  { collectAndUpload, uploadScreenSafe }: ScreenCapture,
  { look, press }: Trying,
  known: KnownControls,
  kept: KeptValues,
) {
  function capture(item: CrawlItem, parentId: string, state: 'menu' | 'modal', via: Via, hash: string) {
    const norm = normalizeUrl(item.url).normalized;
    const { url, depth } = item;
    return collectAndUpload({ url, norm, state, parentId, via, depth, fingerprint: hash });
  }

  /** Captures the menu or dialog that a click has opened, and closes it. False if the page couldn't be restored. */
  async function explore(
    pass: Pass,
    { label, kind, selector }: Required<Pick<Via, 'label' | 'kind' | 'selector'>>,
    effect: string,
    hash: string,
  ): Promise<boolean> {
    const { screen, item } = pass;
    const state = effect === 'menu' ? 'menu' : 'modal';
    try {
      const overlay = await capture(item, screen.id, state, { label, kind, selector, effect }, hash);
      report.say('overlay', `נפתח ${state === 'menu' ? 'תפריט' : 'חלון'}: ${label.slice(0, 50)}`);
      queue.enqueueFrom(overlay, item);
      await probeInsideOverlay({
        parent: overlay,
        pageId: screen.id,
        item,
        frameId: pass.frameId,
        way: [hash],
      });
    } catch (failure) {
      if (endsScreen(failure)) throw failure;
      crawl.fail(failure, 'overlay capture: ');
    }
    return close(pass);
  }

  async function close(pass: Pass): Promise<boolean> {
    const { item, frame, frameId } = pass;
    const putBack = await kept.remember();
    const answer = await exec(page.swDismissOverlay, [{ safety: SAFETY }], frameId).catch(() => null);
    await putBack(); // as after every click, because some dialogs note that they were closed
    await pause(300);
    await putBack();
    const now = await look(frameId);
    const hasLeft = await settling.leftFor(item);
    const hasFrameLeft = frame && now && withoutFragment(now.url) !== withoutFragment(frame.url);
    const isClosed = answer?.dismissed && now && !now.overlay;
    return isClosed && !hasLeft && !hasFrameLeft ? true : bringBack(pass, settling);
  }

  /** The controls of the open menu or dialog. Call this before each click: capturing a state renumbers them. */
  async function controlsOf(frameId: number | undefined): Promise<OverlayControl[]> {
    const most = 3 * crawl.now.settings.probesPerOverlay;
    const listed = await exec(page.swOverlayControls, [SUB, most], frameId).catch(() => null);
    const met = new Map<string, number>();
    return (listed?.controls ?? []).map(({ swid, label, role }) => {
      const kind = role === 'tab' ? 'tab' : role === 'menuitem' ? 'menu' : 'button';
      const name = `${label}|${kind}`;
      const place = met.get(name) ?? 0;
      met.set(name, place + 1);
      return { swid, label, kind, name, place, high_stakes: isDestructiveLabel(label) };
    });
  }

  async function probeInsideOverlay(level: Level): Promise<void> {
    const { parent, pageId, frameId, way } = level;
    const depth = way.length;
    const { nestedDepth, probesPerOverlay, probesPerScreen } = crawl.now.settings;
    if (depth > nestedDepth) return;
    const { tried, refused } = inTurn(await controlsOf(frameId), seal.isLive());
    crawl.count('clicksSkipped', refused.length);
    const controls = tried.slice(0, probesPerOverlay);
    if (!controls.length) return;
    report.say('nested', `בתוך החלון: בודק ${controls.length} פקדים (רמה ${depth})`);
    const effects: Record<string, string> = {};
    let ending: Ending = 'looked through';
    for (const control of controls) {
      if (!crawl.isRunning()) throw new Error('capture_interrupted');
      if (seal.wasLost()) {
        report.warn('הפסקתי לבדוק בתוך החלון: האטם ירד באמצע');
        break;
      }
      const effect = known.effectOf(...whereIn(level, control));
      if (effect !== undefined) {
        effects[control.name] = effect;
        continue;
      }
      // all menus and dialogs of a page together get as many clicks as the page, since dialogs may open more dialogs
      const budget = crawl.budget(pageId);
      if (budget.inside >= probesPerScreen) {
        report.warn('overlay_control_limit');
        break;
      }
      budget.inside++;
      ending = await tryInside(level, control, effects);
      if (ending === 'gone') break;
    }
    // the platform is always told of addresses to which a control led, because nothing else in the capture shows them
    const isTold =
      ending === 'looked through' || Object.values(effects).some((one) => /^navigate:/.test(one));
    if (!isTold || !Object.keys(effects).length) return;
    const { meta, key } = parent;
    const toldBefore = meta['nested_effects'] as typeof effects | undefined;
    Object.assign(meta, { screen_key: key, nested_effects: { ...toldBefore, ...effects } });
    await uploadScreenSafe(meta, {}, 'nested effects');
  }

  /** Identifies a control in a menu or dialog by what opened the menu or dialog, which may open on many pages. */
  function whereIn({ parent, item: { url } }: Level, { label, kind, name, place }: OverlayControl) {
    const opener = (parent.meta.via as Via | null)?.label ?? '';
    const selector = `${opener} > ${name}:nth-of-type(${place + 1})`;
    return [
      { label, kind, icon: '', selector },
      { url, structure: queue.structureOf(url, parent.meta) },
    ] as const;
  }

  async function tryInside(
    level: Level,
    control: OverlayControl,
    effects: Record<string, string>,
  ): Promise<Ending> {
    const { parent, item, frameId } = level;
    const { name, place, label, kind } = control;
    const before = await look(frameId);
    if (!before?.overlay) return 'gone'; // without an open menu or dialog, the click would reach the page behind it
    const found = (await controlsOf(frameId)).find((one) => one.name === name && one.place === place);
    const trigger = { label, kind, swid: Number(found?.swid), in_overlay: true };
    const outcome = found && (await press(trigger, frameId, parent.id, before));
    effects[name] = outcome ? 'clicked' : 'missing';
    if (!outcome) return 'looked through';
    const { after, elsewhere } = outcome;
    if (elsewhere) {
      effects[name] = `navigate:${elsewhere}`;
      return after?.overlay ? 'looked through' : 'gone';
    }
    if (!after) return 'gone';
    const address = await settling.leftFor(item);
    if (address) {
      queue.queueRoute(address, item, parent.key, { label, kind, effect: 'navigate' });
      report.say('nav', `החלון ניווט לעמוד חדש: ${address.slice(-60)}`);
      return 'gone';
    }
    const state = after.overlay_role === 'menu' ? 'menu' : 'modal';
    const hasChanged = after.hash !== before.hash;
    if (hasChanged && !after.overlay) return 'gone';
    const shown = after.marks.filter((mark) => !before.marks.includes(mark));
    const isKnown = known.noteInside(...whereIn(level, control), hasChanged ? state : 'none', shown);
    if (!hasChanged) effects[name] = 'none';
    else if (isKnown) effects[name] = state;
    else if (await captureInside(level, { label, kind, effect: 'nested' }, state, after.hash))
      effects[name] = state;
    return 'looked through';
  }

  /** Captures what a click in a menu or dialog has opened there. False if that fails or it was captured before. */
  async function captureInside(
    { parent, pageId, item, frameId, way }: Level,
    via: Via,
    state: 'menu' | 'modal',
    hash: string,
  ): Promise<boolean> {
    if (way.includes(hash)) {
      // this state was captured before; capturing it again would make it its own parent
      report.say('nested', `חזר למצב שכבר נקלט: ${via.label}`);
      return false;
    }
    try {
      const found = await capture(item, parent.id, state, via, hash);
      crawl.count('overlays');
      report.say('overlay', `בתוך החלון נפתח: ${via.label.slice(0, 40)}`);
      queue.enqueueFrom(found, item);
      await probeInsideOverlay({ parent: found, pageId, item, frameId, way: [...way, hash] });
      return true;
    } catch (failure) {
      if (endsScreen(failure)) throw failure;
      crawl.fail(failure, 'nested capture: ');
      return false;
    }
  }

  return { explore, close };
}
