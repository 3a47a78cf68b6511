// Scenes (scripts that an agent plays) in which something goes wrong.
import type { Script } from '../agents/script.ts';
import { numberedPieces } from './long-replies.ts';

/** A reply in twelve pieces: three before the network fails, six while it is away, and three after it has returned. */
export const cut = (seconds = 10): Script =>
  async function* () {
    yield { say: numberedPieces(1, 3), every: 200 };
    yield { cutFor: seconds * 1000 };
    yield { say: numberedPieces(4, 9), every: (seconds * 1000) / 6 };
    yield { say: numberedPieces(10, 12), every: Math.min(2000, seconds * 1000) };
  };

/** A reply in twelve pieces. Event streams are closed so early that the app needs three of them. */
export const deadline = (seconds = 5): Script =>
  async function* () {
    yield { streamsLast: seconds * 1000 };
    yield { say: numberedPieces(1, 12), every: (seconds * 1000) / 5 };
  };

export const fail = (): Script =>
  async function* ({ pause }) {
    yield { say: 'I’ll get the price list.' };
    yield { step: 'Fetching the price list', fails: true };
    await pause(300);
    yield { failure: 'Couldn’t get the price list.' };
  };

/** Sends odd events. A correct reader shows only the reply, and the step "Sent twice" once. */
export const strange = (): Script =>
  async function* () {
    yield { oddEvent: { id: undefined, event_type: 'tool_completed', message: 'Without an id' } };
    yield {
      oddEvent: { run_id: 'another-run', event_type: 'assistant_stream_delta', message: 'Of another run. ' },
    };
    yield { oddEvent: { event_type: 'tool_completed', message: 'Sent twice' }, twice: true };
    yield { oddEvent: { event_type: 'weather_changed', message: 'Of an unknown type' } };
    yield { say: 'Four strange events came before this sentence.' };
  };
