// The account's event stream, which only tells that a conversation has changed. The app then reads what has changed.
import { readEvent } from '../model/room-event.ts';
import type { Core } from './core.ts';
import { isRefused, type RunFollower } from './runs.ts';

const NEWS = new Set([
  'assistant_message_persisted',
  'run_started',
  'run_completed',
  'run_failed',
  'run_cancelled',
  'run_pending',
  'delegation_blocked',
  'delegation_error',
  'delegation_completed',
  'delegation_waiting_for_input',
  'delegation_waiting_for_approval',
  'approval_requested',
  'execution_plan',
]);

const REOPEN_MS = 3000;

/**
 * Reads the conversation again whenever the stream reports a change, until the owner leaves the conversation or the
 * platform refuses the stream.
 */
export async function followNews(core: Core, runs: RunFollower) {
  let after = '';

  function hear(name: string, data: unknown) {
    if (typeof data !== 'object' || !data || core.signal.aborted) return;
    const event = readEvent(data, name === 'message' ? '' : name);
    after = event.ownId || after;
    if (event.conversationId && event.conversationId !== core.state.id) return;
    runs.heardOf(event);
    if (NEWS.has(event.type)) core.readSoon();
  }

  for (;;) {
    const stream = core.room.routes.news(after, hear);
    const forget = core.life.onLeave(stream.stop);
    try {
      await core.whileOpen(stream.done.finally(forget));
    } catch (failure) {
      if (isRefused(failure)) return;
      core.readSoon();
    }
    await core.pause(REOPEN_MS);
  }
}
