// Clicks every control of a captured screen once and captures what opens. Meanwhile `seal.ts` refuses requests that
// write. Plain links aren't clicked, because their addresses are already in the queue.
import { withoutFragment } from '../../shared/web-address.ts';
import { messageOf } from '../../shared/error-mark.ts';
import { inTurn, mayClick } from './control-rules.ts';
import { endsScreen, pause, type Crawl, type CrawlItem } from './crawl-record.ts';
import type { FormFilling } from './form-filling.ts';
import type { KnownControls } from './known-controls.ts';
import type { OverlayProbing } from './overlay-probing.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { InventoryEntry } from './page/record/collect-page.ts';
import { beginPass, bringBack, recordOf, type Pass } from './pass.ts';
import type { Queue } from './queue.ts';
import type { Report } from './report.ts';
import type { CapturedScreen, ScreenCapture } from './screen-capture.ts';
import type { ScreenToCapture } from './screen-meta.ts';
import { STAMP, type Seal } from './seal.ts';
import type { ContentFrame } from './content-frame.ts';
import type { Settling } from './settling.ts';
import type { Look, Trying } from './trying.ts';
import { normalizeUrl, sameOrigin } from './url-identity.ts';

/** Maps the numbers of clicked controls to what the controls did. */
type Effects = Record<number, string>;

interface ProbePass extends Pass {
  effects: Effects;
  /** How many menus, dialogs, frames and changed states were captured. */
  captures: number;
  /** The page must be restored before the next click: it has changed, or waits for a refused request. */
  isAway: boolean;
  /**
   * Whether a request was refused since the page was loaded. The page may then lack controls that it would otherwise
   * have.
   */
  wasRefused: boolean;
  /** The addresses that the frame with the page's real content has shown while controls around it were clicked. */
  shownInside: Set<string>;
}

/** False if the exploration of the document has to end: its controls can't be found any more. */
type GoesOn = boolean;

export type Probing = ReturnType<typeof makeProbing>;

export function makeProbing(
  crawl: Crawl,
  report: Report,
  { exec }: PageCalls,
  seal: Seal,
  settling: Settling,
  queue: Queue,
  { collectAndUpload, uploadScreenSafe }: ScreenCapture,
  { look, press, wasOutside }: Trying,
  known: KnownControls,
  overlays: OverlayProbing,
  { fillScreenForms }: FormFilling,
) {
  async function probeScreen(screen: CapturedScreen, item: CrawlItem, frame: ContentFrame | null) {
    const pass: ProbePass = {
      ...beginPass(screen, item, frame),
      ...{ effects: {}, captures: 0, isAway: false, wasRefused: false, shownInside: new Set<string>() },
    };
    const inventory = recordOf(pass)?.interactive ?? [];
    try {
      const candidates = candidatesOf(pass, inventory, await seal.raise());
      // the document may have changed while its controls were listed or, if it's a frame's, while the page around it was
      // explored
      if ((frame || (await settling.leftFor(item))) && !(await bringBack(pass, settling))) {
        report.warn('בדיקת המסך נעצרה: לא ניתן לאמת את הפקדים אחרי שחזור');
        return;
      }
      await seal.raise();
      await openedInside(pass);
      if (candidates.length) {
        const where = frame ? ' (במסגרת הפנימית)' : '';
        const name = (screen.meta.title || item.url).slice(0, 60);
        report.say('probe', `בודק ${candidates.length} פקדים${where}: ${name}`);
      }
      if (!(await settling.whileTrying(() => tryAll(pass, candidates)))) return;
      if (crawl.now.settings.fillForms && (await isBack(pass))) await fillScreenForms(pass);
    } finally {
      await seal.lower();
    }
    for (const control of inventory) control.effect = pass.effects[control.swid] ?? control.effect;
    await tellEffects(pass);
    // if forms were filled, loads the page again to remove the test values; otherwise the next page replaces it
    if (crawl.now.settings.fillForms) await settling.navigate(item).catch(() => {});
  }

  function placeOf(pass: ProbePass) {
    const url = pass.frame?.url ?? pass.item.url;
    return { url, structure: queue.structureOf(url, recordOf(pass) ?? pass.screen.meta) };
  }

  /** Whether a click on this or another page has shown what the control does. Notes the known effect in `pass`. */
  function isKnown(pass: ProbePass, control: InventoryEntry): boolean {
    const effect = known.effectOf(control, placeOf(pass));
    if (effect) pass.effects[control.swid] = effect;
    return effect !== undefined;
  }

  function candidatesOf(pass: ProbePass, inventory: InventoryEntry[], isSealed: boolean) {
    const { effects } = pass;
    const pressable = inventory.filter(
      (control) =>
        !control.disabled &&
        !control.of_field &&
        !control.effect &&
        !control.unread &&
        !/^(?:link|external)$/.test(control.kind) &&
        (control.label || control.icon) &&
        !isKnown(pass, control),
    );
    const { tried, refused } = inTurn(pressable, isSealed);
    for (const { swid } of refused) effects[swid] = 'skipped:no-seal';
    if (refused.length) {
      crawl.count('clicksSkipped', refused.length);
      const names = refused.slice(0, 20).map(({ label, icon }) => label || icon);
      const text = `ללא הרשאת דיבאגר — דילגתי על ${refused.length} פקדים שעלולים לכתוב`;
      report.say('skip', text, names.join(', '));
    }
    return tried.slice(0, crawl.now.settings.probesPerScreen);
  }

  /** Clicks the controls one after the other. False if the document can't be read any more: all results are dropped. */
  async function tryAll(pass: ProbePass, candidates: InventoryEntry[]): Promise<boolean> {
    for (const control of candidates) {
      // throws if the capture was paused, so that the whole screen is captured again later and no control is missed
      if (!crawl.isRunning()) throw new Error('capture_interrupted');
      if (seal.wasLost()) {
        report.warn('הפסקתי לבדוק פקדים במסך הזה: האטם ירד באמצע');
        return true;
      }
      if (isKnown(pass, control)) continue;
      if (!mayClick(control, seal.isLive()).ok) {
        pass.effects[control.swid] = 'skipped:no-seal';
        crawl.count('clicksSkipped');
        continue;
      }
      if (!(await isBack(pass))) return true;
      const before = await look(pass.frameId);
      if (!before) {
        if (!crawl.isRunning()) throw new Error('capture_interrupted');
        return false;
      }
      const goesOn = await tryOne(pass, control, before).catch((failure: unknown) =>
        recover(pass, control, failure),
      );
      if (!goesOn) return true;
    }
    return true;
  }

  /** Makes sure that the page is as it was before the last click, which may have left or reloaded it. */
  async function isBack(pass: ProbePass): Promise<boolean> {
    const isNumbered =
      !pass.isAway && (await exec(page.swIsNumbered, [STAMP], pass.frameId).catch(() => false));
    pass.isAway = false;
    if (isNumbered) return true;
    return bringBack(pass, settling).catch((failure: unknown) => {
      if (!crawl.isRunning()) throw failure;
      return bringBack(pass, settling); // once more: a page that the click opened may have disturbed the first try
    });
  }

  async function tryOne(pass: ProbePass, control: InventoryEntry, before: Look): Promise<GoesOn> {
    const { screen, item, frame, effects } = pass;
    const { label, icon, kind, selector, swid, form_selector } = control;
    const formKey = form_selector && JSON.stringify([screen.id, frame?.url ?? '', form_selector]);
    const trigger = { label, kind, selector, swid, formKey };
    const outcome = await press(trigger, pass.frameId, screen.id, before);
    if (!outcome && pass.wasRefused && !wasOutside()) {
      pass.wasRefused = false;
      const anew = (await bringBack(pass, settling)) && (await look(pass.frameId));
      return anew ? tryOne(pass, control, anew) : false;
    }
    if (!outcome) {
      effects[swid] = wasOutside() ? 'skipped:outside-window' : 'missing';
      if (wasOutside()) report.warn(`control_outside_window:${label || icon}`);
      return true;
    }
    const { after, elsewhere, isStuck } = outcome;
    pass.isAway = isStuck;
    pass.wasRefused ||= outcome.wasRefused;
    const hasChanged = after !== null && after.hash !== before.hash;
    const shown = after?.marks.filter((mark) => !before.marks.includes(mark)) ?? [];
    const note = (effect: string) => known.note(control, placeOf(pass), (effects[swid] = effect), shown);
    if (elsewhere) {
      note(`navigate:${elsewhere}`);
      return !hasChanged || bringBack(pass, settling);
    }
    const address = await settling.leftFor(item);
    if (address) {
      // what the other page shows isn't part of this control's effect, since that page is captured separately
      shown.length = 0;
      note(`navigate:${address}`);
      return followMove(pass, control, address);
    }
    if (frame) {
      const { url = '' } = (await exec(page.swFrameInfo, [], pass.frameId).catch(() => null)) ?? {};
      if (url && withoutFragment(url) !== withoutFragment(frame.url)) return followFrame(pass, control, url);
    }
    const isFull = pass.captures >= crawl.now.settings.overlaysPerScreen;
    if (after?.overlay && !before.overlay && !isFull) {
      const effect = after.overlay_role === 'menu' ? 'menu' : 'modal';
      if (note(effect)) return overlays.close(pass);
      pass.captures++;
      crawl.count('overlays');
      return overlays.explore(pass, control, effect, after.hash);
    }
    const inside = await openedInside(pass);
    if (inside) {
      shown.length = 0;
      note(`frame:${inside}`);
      queue.queueRoute(inside, item, screen.key, { label, kind, selector, effect: 'frame' });
      return true;
    }
    if (!hasChanged) {
      note('none');
      await pause(150);
      return true;
    }
    // not captured if the effect is known, if enough was captured, or if the control has only hidden something
    if (note('variant') || isFull || !shown.length) return true;
    pass.captures++;
    await capture(pass, control, 'variant', { state: 'variant', fingerprint: after.hash });
    return true;
  }

  /**
   * The address in the frame with the page's real content, such as that of a record beside its list. Empty if the frame
   * has shown it before.
   */
  async function openedInside({ frame, screen, shownInside }: ProbePass): Promise<string> {
    const { url = '' } = (!frame && (await settling.contentFrame(screen.meta, []))) || {};
    if (!url || shownInside.has(url)) return '';
    shownInside.add(url);
    return url;
  }

  /** Adds the address that a click has opened to the queue. */
  function followMove(
    pass: ProbePass,
    { label, kind, selector, swid }: InventoryEntry,
    address: string,
  ): GoesOn {
    const { screen, item } = pass;
    pass.effects[swid] = `navigate:${address}`;
    queue.queueRoute(address, item, screen.key, { label, kind, selector, effect: 'navigate' });
    return (pass.isAway = true);
  }

  async function followFrame(pass: ProbePass, control: InventoryEntry, address: string): Promise<GoesOn> {
    const { settings, allowedOrigins } = crawl.now;
    pass.effects[control.swid] = `frame:${address}`;
    const isWanted = sameOrigin(address, allowedOrigins) && !queue.isUnsafeNavigation(address);
    if (pass.captures < settings.overlaysPerScreen && isWanted) {
      pass.captures++;
      await capture(pass, control, 'frame', {
        state: 'page',
        frameUrl: address,
        depth: pass.item.depth + 1,
      });
    }
    return bringBack(pass, settling);
  }

  /** Captures what a click has changed. If that fails, the exploration continues. */
  async function capture(
    { screen, item }: ProbePass,
    { label, kind, selector }: InventoryEntry,
    effect: 'frame' | 'variant',
    target: Pick<ScreenToCapture, 'state'> & Partial<ScreenToCapture>,
  ) {
    try {
      const found = await collectAndUpload({
        url: item.url,
        norm: normalizeUrl(item.url).normalized,
        parentId: screen.id,
        via: { label, kind, selector, effect },
        depth: item.depth,
        ...target,
      });
      if (effect === 'variant') queue.enqueueFrom(found, item);
      await crawl.save();
    } catch (failure) {
      if (endsScreen(failure)) throw failure;
      crawl.fail(failure, `${effect} capture: `);
    }
  }

  /**
   * Continues after a click whose result can't be captured: a broken page, a request for a new password, or a page that
   * loads for ever. Restoring the screen shows whether the application still works.
   */
  async function recover(pass: ProbePass, control: InventoryEntry, failure: unknown): Promise<GoesOn> {
    if (!crawl.isRunning()) {
      known.forgetLast();
      throw failure;
    }
    await pause(300); // a page that the click has opened may still be arriving
    report.warn(`control_led_nowhere:${messageOf(failure)}`);
    await seal.flushRefusedWrites(pass.screen.id);
    const address = await settling.leftFor(pass.item);
    if (address) return followMove(pass, control, address);
    pass.effects[control.swid] ??= 'variant';
    return bringBack(pass, settling);
  }

  async function tellEffects({ screen, frame, effects }: ProbePass) {
    const { meta } = screen;
    if (!frame) Object.assign(meta, { probed: true, probe_effects: effects });
    else {
      Object.assign(meta, { probed: true, probe_effects_frame: effects });
      const entry = meta.frames_meta.find(({ frameId }) => frameId === frame.frameId);
      const fills = frame.meta && 'form_fills' in frame.meta ? { form_fills: frame.meta.form_fills } : {};
      if (entry) Object.assign(entry, { interactive: frame.meta?.interactive ?? [], ...fills });
    }
    await uploadScreenSafe(meta, {}, 'probe');
  }

  return { probeScreen };
}
