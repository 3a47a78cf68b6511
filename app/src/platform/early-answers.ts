/** Calls that were made before anybody wanted them. Each answer serves once: the very same call, soon after. */
import { loadSessionSecret } from '../settings/session-secret.ts';
import { apiBase } from './address.ts';
import { businessHeader } from './business-scope.ts';

/** From the asking on. Enough for the start of a slow computer, and well below the 30 s after which the agents are read anew. */
const FRESH_MS = 10_000;

export interface Asked {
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

/** It may still be under way, and may fail. */
export function takeEarlyAnswer(asked: Asked): Promise<unknown> | undefined {
  if (!kept.size) return undefined;
  const key = keyOf(asked);
  const early = kept.get(key);
  kept.delete(key);
  return early && Date.now() < early.until ? early.answer : undefined; // timers stand still while the computer sleeps
}

/** After a change no answer from before it holds. What this device tells of itself changes none of them. */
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
