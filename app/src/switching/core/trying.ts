// One press of a control, and what came of it: on the page, and in what an earlier press has opened.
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

/** A page that has only drawn something, without asking its server for it, has done so within this. */
const DRAWN_MS = 700;

export type Look = NonNullable<ReturnType<typeof page.swFingerprint>> & { at: number };

type Times = Pick<Look, 'times' | 'at'>;

/** Of a list that has changed further than clocks tick meanwhile. A single time may be a session that lasts longer again. */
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
  /** Null when the document can't be read. */
  async function look(frameId?: number): Promise<Look | null> {
    const seen = await exec(page.swFingerprint, [], frameId).catch(() => null);
    return seen && { ...seen, at: Date.now() };
  }

  /** The hours of another day are a change, and something new, where nothing else tells the two apart. */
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
    /** The last control wasn't pressed because it lies outside the window. */
    wasOutside: () => clicks.wasOutside,
    /** What the page wanted to send by it is filed under this screen. Nothing when the press didn't land. */
    async press(
      trigger: Trigger & { swid: number },
      frameId: number | undefined,
      screenId: string,
      before: Look,
    ) {
      const { swid, label, kind, in_overlay } = trigger;
      await seal.flushRefusedWrites(screenId); // what the page wanted by itself says nothing of this press
      const { version } = network;
      const refusals = () => crawl.now.stats.writesBlocked ?? 0;
      const refusedBefore = refusals();
      const putBack = await kept.remember();
      network.trigger = trigger;
      if (!(await clicks.click(swid, { attribute: in_overlay ? SUB : STAMP, frameId }))) return undefined;
      await putBack(); // at once: the next request would take it along
      crawl.count('probes');
      report.phase('probing', label || (in_overlay ? 'overlay control' : kind));
      await pause(in_overlay ? 500 : 600);
      // most controls do nothing that could still be under way; one that sends may take its time until that is refused
      const hasEnded = (await seal.flushRefusedWrites(screenId)) > 0 && !network.inFlight.size;
      const maySend = kind === 'submit' || isDestructiveLabel(label);
      const isQuiet = hasEnded || (!maySend && network.version === version);
      const isIdle = isQuiet && (await lookAgain(before, frameId))?.hash === before.hash;
      const wasRefused = () => refusals() > refusedBefore;
      if (!isIdle) {
        // another page is waited for again when its turn comes
        const hasLeft = !frameId && Boolean(await settling.leftFor(before));
        await settling.settle(frameId, { quietMs: isQuiet || hasLeft ? DRAWN_MS : undefined, wasRefused });
        await seal.flushRefusedWrites(screenId);
      }
      await putBack();
      if (!isIdle || network.version !== version) await network.drain(screenId, trigger);
      const after = await lookAgain(before, frameId);
      return {
        after,
        /** The other site for which it wanted to leave. */
        elsewhere: settling.takeStray(),
        /** It waits for what was refused, maybe for ever. */
        isStuck: !isIdle && wasRefused() && settling.isMoving(),
      };
    },
  };
}
