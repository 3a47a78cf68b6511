/** What all modules for requests of screens share. Values from pages may have any type, so they are checked. */
import type { Failure } from '../shared/error-mark.ts';
import type { FormFields, HeaderValues, Method } from '../shared/records/screen.ts';

/** An error of our own with a status, like the platform's errors. */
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

/** Keeps only the headers in `names`, which are in lower case. */
export function headersNamed(names: string[], headers: HeaderValues | undefined) {
  return textEntries(headers).filter(([name]) => names.includes(name.toLowerCase()));
}

/** The headers of an answer that a page may see. */
export function answerHeaders(names: string[], { headers }: Response): HeaderValues {
  return Object.fromEntries([...headers].filter(([name]) => names.includes(name)));
}
