// Follows a build to its end. When the event stream breaks, it is opened again and continues with the next event.
import { asRecord, asText } from '../host/index.ts';
import type { MakingContext } from '../kits/making/index.ts';
import type { AppRoutes } from './routes.ts';

export interface BuildJob {
  id: string;
  phase: string;
  /** The builder's answer so far. */
  text: string;
  /** Paths of written files, without duplicates. */
  files: string[];
  /** How many events have arrived so far, over all openings of the stream. */
  seen: number;
}

export type BuildOutcome =
  | { kind: 'done' }
  /** `reason` is empty when the platform names none. */
  | { kind: 'failed'; reason: string }
  /** The stream broke too often. The build may still be running. */
  | { kind: 'unknown' }
  /** `stop` was called, or the screen was closed. */
  | { kind: 'left' };

const OPENINGS = 5;
const PAUSE_MS = 1500;

const outcomes: Record<string, BuildOutcome> = {
  done: { kind: 'done' },
  completed: { kind: 'done' },
  cancelled: { kind: 'done' },
  failed: { kind: 'failed', reason: '' },
  error: { kind: 'failed', reason: '' },
};

/** An empty job: its stream starts at the first event. */
export const newJob = (id = '', phase = ''): BuildJob => ({ id, phase, text: '', files: [], seen: 0 });

/** `onChange` runs for every event, perhaps many times a frame. */
export function followBuild(
  ctx: MakingContext,
  routes: Pick<AppRoutes, 'buildEvents' | 'buildStatus'>,
  job: BuildJob,
  onChange: () => void,
) {
  let isLeft = false;
  let stopNow = () => {};

  async function follow(): Promise<BuildOutcome> {
    for (let opening = 1; !isLeft; opening++) {
      const ended = await listen();
      if (isLeft) break;
      if (ended) return ended;
      if (opening === OPENINGS) return { kind: 'unknown' };
      const status = await routes.buildStatus(job.id).catch(() => ''); // if this fails, the stream is opened again
      if (isLeft) break;
      if (Object.hasOwn(outcomes, status)) return outcomes[status]!;
      await pause(opening * PAUSE_MS);
    }
    return { kind: 'left' };
  }

  async function listen(): Promise<BuildOutcome | undefined> {
    let ended: BuildOutcome | undefined;
    const stream = routes.buildEvents(job.id, job.seen, (data) => {
      ended ??= takeEvent(job, data);
      onChange();
    });
    stopNow = stream.stop;
    await stream.done.catch(() => {}); // ignore a broken stream: it is opened again
    return ended;
  }

  const pause = (ms: number) =>
    new Promise<void>((resolve) => {
      const cancel = ctx.later(ms, resolve);
      stopNow = () => {
        cancel();
        resolve();
      };
    });

  function stop() {
    isLeft = true;
    stopNow();
  }
  const forget = ctx.onLeave(stop);

  return { outcome: follow().finally(forget), stop };
}

/** Adds an event to the job. Returns the outcome if the event ends the build. */
export function takeEvent(job: BuildJob, data: unknown): BuildOutcome | undefined {
  if (data === '[DONE]') return { kind: 'done' };
  if (typeof data !== 'object' || data === null) return undefined;
  job.seen++;
  const { type, text, file, path, message, error } = asRecord(data);
  const wrote = asText(file) || asText(path);
  if (type === 'phase' && asText(text)) job.phase = asText(text).slice(0, 100);
  if (type === 'chat') job.text += asText(text);
  if (type === 'tool_action' && wrote && !job.files.includes(wrote)) job.files.push(wrote);
  if (type === 'done') return { kind: 'done' };
  if (type === 'error') return { kind: 'failed', reason: asText(message) || asText(error) };
  return undefined;
}
