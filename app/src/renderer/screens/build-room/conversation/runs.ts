// Follows each run of a conversation until it ends or needs the owner, or until it only waits for other agents: then
// the owner can write again.
import { errorText, readFailure } from '../../host/index.ts';
import type { Stream } from '../../kits/making/index.ts';
import {
  advance,
  isSettled,
  isSpeech,
  readEvent,
  type RoomEvent,
  type RunState,
} from '../model/room-event.ts';
import type { Core } from './core.ts';

interface Followed {
  run: RunState;
  stream?: Stream;
  isAbandoned: boolean;
}

const READ_PAUSE_MS = 1800;
const READ_AT_ONCE = 120;
const MOST_FAILURES = 5;

export type RunFollower = ReturnType<typeof runFollower>;

export const isRefused = (failure: unknown) => [401, 403].includes(readFailure(failure).status);

export function runFollower(core: Core) {
  const { state, room } = core;
  const followed = new Map<string, Followed>();
  /**
   * The ids of runs that have ended, or that wait for the owner or for other agents. They are followed again only after
   * a new event or the owner's answer.
   */
  const held = new Set<string>();
  /** Maps each run's id to the ids of its events that have already been used, the latest last. */
  const applied = new Map<string, Set<string>>();
  /** The sequence number of each reply's latest piece. */
  const pieces = new Map<string, number>();

  const appliedOf = (runId: string) => applied.get(runId) ?? applied.set(runId, new Set()).get(runId)!;

  /** Follows a run from the event after the last applied one, or after `known` if none was applied. */
  async function follow(runId: string, known = '') {
    if (!runId || followed.has(runId)) return;
    const own: Followed = { run: {}, isAbandoned: false };
    const seen = appliedOf(runId);
    let last = [...seen].at(-1) ?? known;
    followed.set(runId, own);
    state.busySince ||= Date.now();
    core.changed();

    function take(name: string, data: unknown) {
      if (own.isAbandoned || core.signal.aborted || !data || data === '[DONE]') return;
      const event = readEvent(data, name === 'message' ? '' : name);
      if (event.ownId) {
        last = event.ownId;
        if (seen.has(event.ownId)) return;
        seen.add(event.ownId);
      }
      own.run = advance(own.run, event);
      if (isSpeech(event)) speak(event);
      else core.takeEvents([event]);
      core.changed();
      if (own.run.released) own.stream?.stop();
    }

    let failure: unknown;
    const goesOn = () => !own.isAbandoned && !isSettled(own.run) && !isRefused(failure);
    /** Reads and applies the next events. Returns the number of events. */
    async function readNext() {
      const events = await core.whileOpen(room.routes.readRunEvents(runId, last, READ_AT_ONCE));
      for (const event of events) take('message', event);
      return events.length;
    }

    async function listen() {
      const stream = room.routes.runEvents(runId, last, take);
      own.stream = stream;
      const forget = core.life.onLeave(stream.stop);
      await core.whileOpen(stream.done.finally(forget));
      own.stream = undefined;
    }

    try {
      await listen();
      // if the stream ended with a question to the owner, that may be an old one, answered already: if there are newer
      // events, the run is followed further
      while (own.run.asked && !own.isAbandoned && (await readNext())) if (goesOn()) await listen();
    } catch (thrown) {
      failure = thrown;
    }
    // after the stream broke, poll for the events
    for (let failures = 0; goesOn() && failures < MOST_FAILURES;) {
      let count = 0;
      try {
        count = await readNext();
        failures = 0;
        failure = undefined;
      } catch (thrown) {
        failure = thrown;
        failures++;
      }
      if (goesOn() && count < READ_AT_ONCE) await core.pause(READ_PAUSE_MS);
    }

    if (own.isAbandoned) return;
    if (isSettled(own.run)) {
      held.add(runId);
      const isRead = await core.read();
      if (own.run.ended && isRead) dropReplies(runId);
    } else if (failure) state.trouble = errorText(failure);
    if (followed.get(runId) === own) followed.delete(runId);
    if (!followed.size && !state.pending) state.busySince = 0;
    core.changed();
  }

  function speak({ type, runId, message, metadata }: RoomEvent) {
    const of = runId || 'assistant';
    const id = String(metadata.stream_id ?? metadata.streamId ?? '') || `${of}:assistant`;
    const piece = Number(metadata.sequence) || 0;
    const held = state.replies.get(id);
    if (held && piece && piece <= (pieces.get(id) ?? 0)) return;
    pieces.set(id, piece);
    const isStart = type === 'assistant_stream_start';
    const isEnd = type === 'assistant_stream_end';
    const text = isStart ? '' : (held?.text ?? '') + (isEnd ? '' : message);
    state.replies.set(id, { id, runId: of, text, isGrowing: !isEnd });
  }

  function dropReplies(runId: string) {
    for (const reply of state.replies.values()) if (reply.runId === runId) state.replies.delete(reply.id);
  }

  return {
    follow,
    /** Follows a run that the platform lists as active, unless `held` says that it waits or has ended. */
    followAgain: (runId: string) => void (held.has(runId) || follow(runId)),
    /**
     * Follows a run again after the owner's answer. If none of its events has come yet, begins after the event `known`.
     */
    goOn(runId: string, known?: string) {
      const own = followed.get(runId);
      if (own) {
        own.isAbandoned = true;
        own.stream?.stop();
        followed.delete(runId);
      }
      held.delete(runId);
      void follow(runId, known);
    },
    /** Call this when an event has arrived for a run that isn't followed: the run may then be followed again. */
    heardOf({ runId, ownId }: RoomEvent) {
      if (runId && ownId && !applied.get(runId)?.has(ownId)) held.delete(runId);
    },
    /** Whether any run is at work. A run that waits for the owner or for other agents doesn't count. */
    isWorking: () => [...followed.values()].some(({ run }) => !isSettled(run)),

    /** Asks the platform to stop all followed runs, whose ends arrive as events. */
    async stopAll(): Promise<'stopped' | 'partly' | 'failed'> {
      let outcome: 'stopped' | 'partly' | 'failed' = 'stopped';
      for (const runId of [...followed.keys()]) {
        try {
          const isUnsure = await core.whileOpen(room.routes.stopRun(room.agentId, runId));
          if (isUnsure && outcome === 'stopped') outcome = 'partly';
        } catch (failure) {
          if (readFailure(failure).status !== 409) outcome = 'failed';
          else if (outcome === 'stopped') outcome = 'partly';
        }
      }
      if (outcome !== 'failed') void core.read();
      return outcome;
    },
  };
}
