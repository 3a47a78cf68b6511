import { parsed } from '../../../shared/json-text.ts';
import type { Route } from '../../../shared/platform-path.ts';
import type { Method } from '../../../shared/records/screen.ts';
import { isWebPage } from '../../../shared/web-page.ts';
import { unansweredText } from '../../screens/host/index.ts';
import { platformFetch, type PlatformAnswer } from '../runtime/index.ts';
import { errorFromAnswer, TimeClockError } from './errors.ts';

interface Options {
  method?: Method;
  body?: object;
  /** The name of a field that is left out of the answer's lists, because the page doesn't show it. */
  omit?: string;
}

/** Returns the JSON of the answer, or undefined if it is empty. Throws a `TimeClockError`. */
export async function timeClockRequest(path: Route, options: Options = {}): Promise<unknown> {
  const text = await (await send(path, options)).text();
  if (isWebPage(text)) throw unreadable();
  return parsed(text);
}

export async function send(path: Route, { method, body, omit }: Options = {}): Promise<PlatformAnswer> {
  const headers = { Accept: 'application/json', ...(body && { 'Content-Type': 'application/json' }) };
  const answer = await platformFetch(path, {
    method,
    headers,
    omit,
    body: body && JSON.stringify(body),
  }).catch((failure: unknown) => {
    throw new TimeClockError(0, unansweredText(failure)?.code ?? 'network');
  });
  if (!answer.ok) throw errorFromAnswer(answer.status, parsed(await answer.text().catch(() => '')));
  return answer;
}

const unreadable = () => new TimeClockError(200, 'unreadable');

/** Finds the list in an answer. Throws if there is none, since a missing list must not be shown as an empty one. */
export function listOf(answer: unknown, key: string): unknown[] {
  const held = Object(answer) as Record<string, unknown>;
  const list = [answer, held[key], held.items, held.results].find(Array.isArray);
  if (!list) throw unreadable();
  return list;
}

/** Returns the answer as a record. Throws if it isn't one. */
export function recordOf(answer: unknown): Record<string, unknown> {
  if (typeof answer !== 'object' || !answer || Array.isArray(answer)) throw unreadable();
  return answer as Record<string, unknown>;
}

/** Reads a record that the platform sends as an object or as JSON text. Returns an empty one for anything else. */
export function objectOf(value: unknown): Record<string, unknown> {
  const held = typeof value === 'string' ? parsed(value) : value;
  return typeof held === 'object' && held && !Array.isArray(held) ? (held as Record<string, unknown>) : {};
}
