// The events of one run, and the streams that read them.
import type { LoggedEvent } from '../../app/src/shared/records/chat.ts';
import { makeBell } from '../server/bell.ts';
import { asText, timeNow } from '../server/routes.ts';

/** A stream closes right after one of these events. */
const LAST_OF_A_STREAM = new Set([
  'run_completed',
  'run_failed',
  'run_cancelled',
  'run_pending',
  'run_blocked',
  'awaiting_approval',
  'awaiting_user_input',
]);

export function openRunLog(runId: string) {
  const events: Record<string, unknown>[] = [];
  const bell = makeBell();
  let longestStream = Infinity;
  let furthestRead = 0;
  let isClosed = false;

  function add(fields: Record<string, unknown>, times = 1) {
    const event = {
      id: `${runId}-${events.length + 1}`,
      run_id: runId,
      metadata: {},
      created_at: timeNow(),
      ...fields,
    };
    for (let count = 0; count < times; count++) events.push(event);
    bell.ring();
  }

  return {
    add,
    tell: (event_type: string, message = '', metadata: Record<string, unknown> = {}) =>
      add({ event_type, message, metadata }),
    /** Tells the log's readers that no more events will follow. */
    close: () => void (isClosed = true),
    limitStreams: (ms: number) => void (longestStream = ms),
    /** The events for the activity log: all except the pieces of streamed replies. */
    work: (): LoggedEvent[] =>
      events
        .filter(({ event_type }) => !asText(event_type).startsWith('assistant_stream'))
        .map(({ event_type, message, title, created_at, metadata }) => ({
          type: asText(event_type),
          message: asText(message),
          title: asText(title),
          at: asText(created_at),
          metadata: Object(metadata),
        })),
    /** The last `limit` events after `afterId`, newest first. `withSpeech` adds the pieces of streamed replies. */
    newest(afterId: string, limit: number, withSpeech = false) {
      const next = events.findLastIndex((event) => event.id === afterId) + 1;
      const told = events
        .slice(next)
        .filter(({ event_type }) => withSpeech || event_type !== 'assistant_stream_delta');
      return told.slice(-limit).reverse();
    },
    /** The first `limit` events after `afterId`, also newest first. */
    next(afterId: string, limit: number) {
      const first = events.findLastIndex((event) => event.id === afterId) + 1;
      return events.slice(first, first + limit).reverse();
    },
    isAllRead: () => furthestRead === events.length,

    /** Events after `afterId`, then new ones as they happen, until the run pauses or ends or `seconds` have passed. */
    async *follow(afterId: string, seconds: number, gone: AbortSignal) {
      const opened = Date.now();
      let next = events.findLastIndex((event) => event.id === afterId) + 1;
      while (!gone.aborted) {
        for (let event = events[next]; event; event = events[next]) {
          yield event;
          furthestRead = Math.max(furthestRead, ++next);
          if (LAST_OF_A_STREAM.has(String(event.event_type))) return;
        }
        const left = opened + Math.min(seconds * 1000, longestStream) - Date.now();
        if (isClosed || left <= 0) return;
        await bell.heard(left, gone);
      }
    },
  };
}
