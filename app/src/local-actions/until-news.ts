import { setTimeout as pause } from 'node:timers/promises';
import type { news } from '../foundation/event-hub.ts';

/** Waits until `holds()` is true or `signal` is aborted, at most `ms`. Calls `holds` at every change. Never rejects. */
export async function untilNews(
  changed: ReturnType<typeof news<[]>>,
  holds: () => boolean,
  ms: number,
  signal?: AbortSignal,
) {
  if (holds()) return;
  const met = new AbortController();
  const stopListening = changed.listen(() => holds() && met.abort());
  await pause(ms, undefined, { signal: AbortSignal.any([met.signal, ...(signal ? [signal] : [])]) }).catch(
    () => {},
  );
  stopListening();
}
