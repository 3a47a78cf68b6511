// Tells the platform the status of a capture. The owner waits at most ten seconds for the platform's answer. If there
// is none, the status is sent again until the platform confirms it, even after a restart of the app.
import { isPassing, NO_ANSWER, type CaptureClient, type PlatformFailure } from './client.ts';
import type { Crawl, CrawlRecord, Ending } from './crawl-record.ts';
import type { Report } from './report.ts';

/** How long the owner waits for the platform's answer when they start, pause, resume or finish a capture. */
export const LAST_CALL_MS = 10_000;
const AGAIN_MS = 15_000;

export const isEnding = (status: CrawlRecord['untold']): status is Ending =>
  status !== undefined && status !== 'paused';

export type Telling = ReturnType<typeof makeTelling>;

/**
 * Functions that tell the platform how the capture goes. `again` is called when it is time to repeat a status that the
 * platform hasn't confirmed.
 */
export function makeTelling(
  crawl: Crawl,
  client: Pick<CaptureClient, 'updateCapture'>,
  report: Report,
  again: () => void,
) {
  let call = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let hasEnded = false;

  const telling = {
    /** Sends a request for whose answer the owner waits, with a time limit and helpful errors. */
    async ask<Answer>(question: (signal: AbortSignal) => Promise<Answer>): Promise<Answer> {
      const own = (call = new AbortController());
      const limit = setTimeout(() => own.abort(), LAST_CALL_MS);
      try {
        return await question(own.signal);
      } catch (failure) {
        const { status, message } = failure as PlatformFailure;
        if (status === 401) throw new Error('sign_in_required', { cause: failure });
        if (isPassing(status)) throw new Error(NO_ANSWER, { cause: failure });
        throw Object.assign(new Error(`platform_refused: ${message}`, { cause: failure }), { status });
      } finally {
        clearTimeout(limit);
      }
    },
    async tell(status: 'running' | 'paused' | Ending) {
      const { now } = crawl;
      const told = { status, stats: report.captureStats() };
      try {
        await telling.ask((signal) => client.updateCapture(now.captureId, told, signal));
      } catch (failure) {
        // if the owner has deleted the capture on the platform, the platform needn't be told that it has ended
        const isDeleted = (failure as PlatformFailure).status === 404;
        if (!isDeleted || status === 'running' || status === 'paused') {
          // the platform may have received "running" although the call failed: it must be told of the pause
          now.untold = status === 'running' ? 'paused' : status;
          telling.later();
          throw failure;
        }
      }
      delete now.untold;
      if (crawl.lastError === NO_ANSWER) crawl.lastError = '';
    },
    /** Breaks off the running request to the platform, because the status in it is no longer true. */
    interrupt: () => call.abort(),
    later(ms = AGAIN_MS) {
      clearTimeout(timer);
      if (!hasEnded) timer = crawl.record?.untold && setTimeout(again, ms);
    },
    /** Stops sending the capture's status, because another capture or another owner replaces this one. */
    end() {
      hasEnded = true; // the call that is broken off here would otherwise be repeated
      clearTimeout(timer);
      call.abort();
    },
  };
  return telling;
}
