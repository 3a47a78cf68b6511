// Clicks a control on the page, or in an open menu or dialog, and finds out what happened.
import type { Clicks } from './clicks.ts';
import { pause, type Crawl } from './crawl-record.ts';
import type { KeptValues } from './kept-values.ts';
import type { NetworkEvidence, Trigger } from './network-evidence.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { Report } from './report.ts';
import { isDestructiveLabel } from './safety.ts';
import { STAMP, SUB, type Seal } from './seal.ts';
import type { Settling } from './settling.ts';
import { hashString } from './url-identity.ts';

/** How long a page may take to draw a change for which it needs no request. */
const DRAWN_MS = 700;

export type Look = NonNullable<ReturnType<typeof page.swFingerprint>> & { at: number };

type Times = Pick<Look, 'times' | 'at'>;

/**
 * The times on a page that have changed by more than clocks would have, such as another day's free hours. If only one
 * has changed, it doesn't count: it may be the remaining time of a session that was renewed.
 */
export function newTimes(before: Times, after: Times): number[] {
  const ticks = (after.at - before.at) / 1000 + 2;
  const moved = after.times.filter((time, place) => !(Math.abs(time - before.times[place]!) <= ticks));
  return moved.length > 1 ? moved.filter((time) => !before.times.includes(time)) : [];
}

export type Trying = ReturnType<typeof makeTrying>;

export function makeTrying(
  crawl: Crawl,
  report: Report,
  { exec }: PageCalls,
  network: NetworkEvidence,
  seal: Seal,
  settling: Settling,
  clicks: Clicks,
  kept: KeptValues,
) {
  /** Describes what the document shows at the moment. Null if the document can't be read. */
  async function look(frameId?: number): Promise<Look | null> {
    const seen = await exec(page.swFingerprint, [], frameId).catch(() => null);
    return seen && { ...seen, at: Date.now() };
  }

  /** Like `look`, but also notices other times of appointments: two days may differ in nothing else. */
  async function lookAgain(before: Look, frameId?: number): Promise<Look | null> {
    const after = await look(frameId);
    const times = after ? newTimes(before, after) : [];
    if (!after || !times.length) return after;
    const mark = hashString(times.join());
    const hash = after.hash === before.hash ? hashString(after.hash + mark) : after.hash;
    return { ...after, hash, marks: [...after.marks, mark] };
  }

  return {
    look,
    /** Whether the last control wasn't clicked because it is outside the window. */
    wasOutside: () => clicks.wasOutside,
    /** Clicks a control, and tells the platform which refused requests the click caused. Undefined if it missed. */
    async press(
      trigger: Trigger & { swid: number },
      frameId: number | undefined,
      screenId: string,
      before: Look,
    ) {
      const { swid, label, kind, in_overlay } = trigger;
      // first tells the platform of the requests that were refused earlier, since this click didn't cause them
      await seal.flushRefusedWrites(screenId);
      const { version } = network;
      const refusals = () => crawl.now.stats.writesBlocked ?? 0;
      const refusedBefore = refusals();
      const pagesBefore = seal.pagesRefused();
      const putBack = await kept.remember();
      network.trigger = trigger;
      if (!(await clicks.click(swid, { attribute: in_overlay ? SUB : STAMP, frameId }))) return undefined;
      await putBack(); // right after the click, since the next request would send a changed cookie
      crawl.count('probes');
      report.phase('probing', label || (in_overlay ? 'overlay control' : kind));
      await pause(in_overlay ? 500 : 600);
      // most controls send no request; only for those that may, waits until the request was refused
      const hasEnded = (await seal.flushRefusedWrites(screenId)) > 0 && !network.inFlight.size;
      const maySend = kind === 'submit' || isDestructiveLabel(label);
      const isQuiet = hasEnded || (!maySend && network.version === version);
      const isIdle = isQuiet && (await lookAgain(before, frameId))?.hash === before.hash;
      const wasRefused = () => refusals() > refusedBefore;
      if (!isIdle) {
        // if the click has opened another page, that page is waited for when it is captured itself
        const hasLeft = !frameId && Boolean(await settling.leftFor(before));
        await settling.settle(frameId, { quietMs: isQuiet || hasLeft ? DRAWN_MS : undefined, wasRefused });
        await seal.flushRefusedWrites(screenId);
      }
      await putBack();
      if (!isIdle || network.version !== version) await network.drain(screenId, trigger);
      const after = await lookAgain(before, frameId);
      return {
        after,
        /** The address on another site that the page tried to open. Empty if there was none. */
        elsewhere: settling.takeStray(),
        wasRefused: wasRefused(),
        /** Whether the page still waits for a request or another page that was refused, maybe for ever. */
        isStuck: seal.pagesRefused() > pagesBefore || (!isIdle && wasRefused() && settling.isMoving()),
      };
    },
  };
}
