// Clicks a control and finds out what happened, on the page or in an opened menu or dialog.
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

/** Time in which a page draws a change for which it needs no request. */
const DRAWN_MS = 700;

export type Look = NonNullable<ReturnType<typeof page.swFingerprint>> & { at: number };

type Times = Pick<Look, 'times' | 'at'>;

/**
 * The times on a page that have changed by more than clocks do meanwhile, such as another day's free hours. A single
 * one may be a renewed session, so it doesn't count.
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
  /** Null if the document can't be read. */
  async function look(frameId?: number): Promise<Look | null> {
    const seen = await exec(page.swFingerprint, [], frameId).catch(() => null);
    return seen && { ...seen, at: Date.now() };
  }

  /** Like `look`, but other times count as a change, because nothing else may tell two days apart. */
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
    /** The last control wasn't clicked, because it is outside the window. */
    wasOutside: () => clicks.wasOutside,
    /** Clicks a control, and files the writes that it caused under this screen. Undefined if the click missed. */
    async press(
      trigger: Trigger & { swid: number },
      frameId: number | undefined,
      screenId: string,
      before: Look,
    ) {
      const { swid, label, kind, in_overlay } = trigger;
      await seal.flushRefusedWrites(screenId); // earlier writes weren't caused by this click
      const { version } = network;
      const refusals = () => crawl.now.stats.writesBlocked ?? 0;
      const refusedBefore = refusals();
      const putBack = await kept.remember();
      network.trigger = trigger;
      if (!(await clicks.click(swid, { attribute: in_overlay ? SUB : STAMP, frameId }))) return undefined;
      await putBack(); // at once, or the next request would send a changed cookie
      crawl.count('probes');
      report.phase('probing', label || (in_overlay ? 'overlay control' : kind));
      await pause(in_overlay ? 500 : 600);
      // most controls cause no requests; one that sends something may need time until that is refused
      const hasEnded = (await seal.flushRefusedWrites(screenId)) > 0 && !network.inFlight.size;
      const maySend = kind === 'submit' || isDestructiveLabel(label);
      const isQuiet = hasEnded || (!maySend && network.version === version);
      const isIdle = isQuiet && (await lookAgain(before, frameId))?.hash === before.hash;
      const wasRefused = () => refusals() > refusedBefore;
      if (!isIdle) {
        // another page is waited for when it is captured
        const hasLeft = !frameId && Boolean(await settling.leftFor(before));
        await settling.settle(frameId, { quietMs: isQuiet || hasLeft ? DRAWN_MS : undefined, wasRefused });
        await seal.flushRefusedWrites(screenId);
      }
      await putBack();
      if (!isIdle || network.version !== version) await network.drain(screenId, trigger);
      const after = await lookAgain(before, frameId);
      return {
        after,
        /** The other site to which the page tried to go. */
        elsewhere: settling.takeStray(),
        /** The page waits for a refused request, maybe forever. */
        isStuck: !isIdle && wasRefused() && settling.isMoving(),
      };
    },
  };
}
