/** Builds the answer to the agent for a command that has ended, whether the command ran in the sandbox or not. */
import { cut } from '../../shared/cut.ts';
import type { ActionResult } from '../kind-row.ts';

/** The most characters of stdout, and of stderr, that an answer holds. */
export const OUTPUT_CAP = 40_000;

export interface CommandResult extends ActionResult {
  /** -1 if the command ended without an exit code. */
  exit_code: number;
  timed_out: boolean;
  cancelled: boolean;
  cancel_reason: string;
  timeout_seconds: number;
  stdout: string;
  stderr: string;
  truncated?: boolean;
}

/** Keeps the beginning and the end of a long output. */
export function clip(text: string): { text: string; dropped: number } {
  if (text.length <= OUTPUT_CAP) return { text, dropped: 0 };
  const [first, last] = [cut(text, OUTPUT_CAP / 2), lastOf(text, OUTPUT_CAP / 2)];
  const dropped = text.length - first.length - last.length;
  return { text: `${first}\n… [${dropped} characters left out] …\n${last}`, dropped };
}

/** Shortens a text like `cut`, but keeps its end. */
export function lastOf(text: string, most: number): string {
  if (text.length <= most) return text;
  const start = text.length - most;
  const splitsPair = (text.codePointAt(start - 1) ?? 0) > 0xffff;
  return text.slice(splitsPair ? start + 1 : start);
}
