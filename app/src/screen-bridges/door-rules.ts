/** What the doors for screens have in common. Nothing that a page hands in is trusted to be what its type says. */
import type { Failure } from '../shared/error-mark.ts';
import type { FormFields, HeaderValues, Method } from '../shared/records/screen.ts';

export const METHODS: readonly Method[] = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'ASK', 'SET'];

/** A failure of our own that carries a status to the page, as the platform's do. */
export function refusal(message: string, status: number): Failure {
  return Object.assign(new Error(message), { status });
}

export function methodName(given: unknown, usual: Method = 'GET'): string {
  return String(given || usual).toUpperCase();
}

/** Names and values, all as text. */
export function textEntries(record: FormFields | undefined): [name: string, value: string][] {
  return Object.entries(record ?? {}).map(([name, value]) => [name, String(value)]);
}

/** Those of a page's headers that are among the lower-case `names`; the others are dropped without a failure. */
export function headersNamed(names: string[], headers: HeaderValues | undefined) {
  return textEntries(headers).filter(([name]) => names.includes(name.toLowerCase()));
}

/** Those of an answer's headers that a page may see. */
export function answerHeaders(names: string[], { headers }: Response): HeaderValues {
  return Object.fromEntries([...headers].filter(([name]) => names.includes(name)));
}
