// A failure crosses from the main process to a page as its message. Its status and code travel in a mark at the end.
import type { Refusal } from './wire.ts';

/** The mark at the end of a failed call's message: " [qv:<status>:<code>]". */
export const MARK = /\s\[qv:(\d*):([\w.-]*)\]$/;

export interface Failure extends Error {
  status?: number;
  code?: string;
  /** Crosses beside the message. */
  refusal?: Refusal;
}

/** A failure ready to cross: one mark, with the latest status and code. */
export function marked(thrown: unknown): Failure {
  const { message, status: givenStatus, code: givenCode } = Object(thrown) as Record<string, unknown>;
  const text = String(message || thrown || 'error').replace(MARK, '');
  const status = Number(givenStatus) || 0;
  // A time-out or an abort has a number for its code, which says nothing; its name does.
  const code = String(thrown instanceof DOMException ? thrown.name : (givenCode ?? ''))
    .replace(/[^\w.-]/g, '')
    .slice(0, 40);
  const failure: Failure = new Error(status || code ? `${text} [qv:${status || ''}:${code}]` : text);
  if (status) failure.status = status;
  if (code) failure.code = code;
  return failure;
}

/** What a failure says, whatever was thrown. The crawler's errors are none of this realm's. */
export function messageOf(failure: unknown): string {
  const { message } = Object(failure) as { message?: unknown };
  return typeof message === 'string' ? message : String(failure);
}
