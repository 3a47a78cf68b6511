// The platform's event streams, which the main process passes on.
import type { BusinessCalls } from '../../../shared/channels.ts';
import type { ScreenStreamEvent } from '../../../shared/records/screen.ts';
import { qv2 } from '../../shared/qv2.ts';
import { lifeOf } from './life.ts';

type Listener = (event: ScreenStreamEvent) => void;

let streamListeners: Map<string, Listener> | undefined;

/** A subscription with `qv2.screen.onStream` can't be ended, so the page has a single one for all streams. */
function openStreams() {
  if (streamListeners) return streamListeners;
  const listeners = (streamListeners = new Map<string, Listener>());
  qv2.screen.onStream((event) => listeners.get(event.id)?.(event));
  return listeners;
}

export function screenStreams(screen: string, own: BusinessCalls, signal: AbortSignal) {
  /** Opens a stream. Its last event has `done`, and `error` if it failed. The returned function stops it. */
  function stream(path: string, onEvent: Listener): () => void {
    if (signal.aborted) return () => {};
    const id = `${screen}:${Math.random().toString(36).slice(2)}`;
    const listeners = openStreams().set(id, onEvent);
    own.screen.stream(id, path).catch((failure: unknown) => {
      listeners.get(id)?.({ id, done: true, error: String(Object(failure).message ?? failure) });
    });
    return lifeOf(signal).onLeave(() => {
      listeners.delete(id);
      qv2.screen.streamStop(id).catch(() => {}); // nobody listens any more, so a failure doesn't matter
    });
  }
  return { stream };
}
