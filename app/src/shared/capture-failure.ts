// What went wrong with a capture. Its panel, the bar above the captured application and the notice tell it alike.
import type { CaptureStatus } from './records/capture.ts';

/** By what is in a failure's code, the first that fits. */
const words = [
  [/sign_in_required|\b401\b/, 'sw_session_required'],
  [/computer_suspended/, 'sw_slept'],
  [/platform_no_answer finalize_failed/, 'sw_unfinished'],
  [/platform_no_answer/, 'sw_no_answer'],
  [/platform_refused|upload: /, 'sw_refused'],
  [/invalid_source_url|credential_in_url|invalid url|platform_is_not_source/i, 'sw_invalid_source'],
  [/source_login|login_required|^login$/, 'sw_login_visible'],
  [/return_to_source_after_login/, 'sw_return_source'],
  [/source_changed/, 'sw_source_changed'],
  [/open_source_first|source_window_closed/, 'sw_source_login'],
  [/finish_current_capture/, 'sw_finish_active'],
  [/source_renews_session/, 'sw_renews_session'],
  [/source_session_in_address/, 'sw_session_in_address'],
  [/source_load_failed|source_blank|source_http_|\bERR_|source_crashed|debugger_detached/, 'sw_load_failed'],
  [/source_still_loading|source_visual_unstable/, 'sw_still_loading'],
  [/source_loading/, 'sw_loading'],
  [/^(?:ENOSPC|EDQUOT)\b/, 'sw_disk_full'],
] as const;

export type CaptureFailureWord = (typeof words)[number][1] | 'sw_error';

export const captureFailureWord = (failure: string): CaptureFailureWord =>
  words.find(([sign]) => sign.test(failure))?.[1] ?? 'sw_error';

/** The owner has done it, or sees it at once. */
const seenReasons = ['', 'restart', 'source_window_closed'];

/** They say only that something failed; what it was stands in the last error, which may be older than any other reason. */
const bareReasons = ['capture_failed', 'finalize_failed'];

/** What has paused a capture by itself; empty when nothing has. */
export const pauseFailure = ({
  status,
  pause_reason = '',
  last_error = '',
}: Pick<CaptureStatus, 'status' | 'pause_reason' | 'last_error'>): string => {
  if (status !== 'paused' || seenReasons.includes(pause_reason)) return '';
  return bareReasons.includes(pause_reason) ? `${last_error} ${pause_reason}` : pause_reason;
};
