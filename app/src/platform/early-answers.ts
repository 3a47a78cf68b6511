/** Keeps answers to calls made ahead of time, to start faster. Each is used once, by the next identical call. */
import { loadSessionSecret } from '../settings/session-secret.ts';
import { apiBase } from './address.ts';
import { businessHeader } from './business-scope.ts';

/**
 * How long an answer may be used: enough for a slow start, and less than the 30 s after which the window loads the
 * agents again.
 */
const FRESH_MS = 10_000;

interface Asked {
  method: string;
  path: string;
  body: unknown;
  headers?: Record<string, string>;
}

const kept = new Map<string, { answer: Promise<unknown>; until: number }>();

export function keepEarlyAnswer(asked: Asked, answer: Promise<unknown>) {
  const key = keyOf(asked);
  kept.set(key, { answer, until: Date.now() + FRESH_MS });
  setTimeout(() => kept.get(key)?.answer === answer && kept.delete(key), FRESH_MS).unref();
}

/** Returns the promise of an early answer, which may still be pending and may fail. */
export function takeEarlyAnswer(asked: Asked): Promise<unknown> | undefined {
  if (!kept.size) return undefined;
  const key = keyOf(asked);
  const early = kept.get(key);
  kept.delete(key);
  // also checks the time, since the timer above doesn't run while the computer sleeps
  return early && Date.now() < early.until ? early.answer : undefined;
}

/** Drops all early answers when a request that writes is sent, unless it is only a report of this device. */
export function noteRequest(method: string, address: string) {
  if (method !== 'GET' && !address.startsWith(`${apiBase()}/api/desktop/`)) kept.clear();
}

function keyOf({ method, path, body, headers }: Asked): string {
  return JSON.stringify([
    loadSessionSecret(),
    method,
    apiBase() + path,
    body,
    { ...businessHeader(), ...headers },
  ]);
}
