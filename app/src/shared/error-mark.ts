// A page gets only the message of a failed call. So the main process adds status and code to the end of the message.
import type { Refusal } from './wire.ts';

/** The mark at the end of a failed call's message: " [qv:<status>:<code>]". */
export const MARK = /\s\[qv:(\d*):([\w.-]*)\]$/;

export interface Failure extends Error {
  status?: number;
  code?: string;
  /** The platform's error answer. Set only for calls whose pages need its data. */
  refusal?: Refusal;
}

/** The failure with its status and code at the end of the message. Replaces a mark that the message has already. */
export function marked(thrown: unknown): Failure {
  const { message, status: givenStatus, code: givenCode } = Object(thrown) as Record<string, unknown>;
  const text = String(message || thrown || 'error').replace(MARK, '');
  const status = Number(givenStatus) || 0;
  // the code of a `DOMException`, such as a time-out, is a meaningless number, so its name is used
  const code = String(thrown instanceof DOMException ? thrown.name : (givenCode ?? ''))
    .replace(/[^\w.-]/g, '')
    .slice(0, 40);
  const failure: Failure = new Error(status || code ? `${text} [qv:${status || ''}:${code}]` : text);
  if (status) failure.status = status;
  if (code) failure.code = code;
  return failure;
}

/**
 * The message of anything thrown. Doesn't use `instanceof Error`, which is false for errors of the code that captures
 * other applications (`switching/core/`): that code runs in a JavaScript context of its own.
 */
export function messageOf(failure: unknown): string {
  const { message } = Object(failure) as { message?: unknown };
  return typeof message === 'string' ? message : String(failure);
}
