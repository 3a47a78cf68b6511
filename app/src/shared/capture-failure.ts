// What went wrong with a capture. Its panel, the bar above the captured application and the notice tell it alike.
import type { CaptureStatus } from './records/capture.ts';

/** By what is in a failure's code, the first that fits. */
const words = [
  [/sign_in_required|\b401\b/, 'sw_session_required'],
  [/computer_suspended/, 'sw_slept'],
  [/platform_no_answer finalize_failed/, 'sw_unfinished'],
  [/platform_no_answer/, 'sw_no_answer'],
  [/invalid_source_url|credential_in_url|invalid url|platform_is_not_source/i, 'sw_invalid_source'],
  [/finish_source_login|source_login|login_required/, 'sw_login_visible'],
  [/return_to_source_after_login/, 'sw_return_source'],
  [/source_changed/, 'sw_source_changed'],
  [/open_source_first/, 'sw_source_login'],
  [/finish_current_capture/, 'sw_finish_active'],
  [/source_load_failed|source_blank|source_http_|\bERR_|source_crashed|debugger_detached/, 'sw_load_failed'],
  [/source_still_loading|source_visual_unstable/, 'sw_still_loading'],
  [/source_loading/, 'sw_loading'],
] as const;

export type CaptureFailureWord = (typeof words)[number][1] | 'sw_error';

export const captureFailureWord = (failure: string): CaptureFailureWord =>
  words.find(([sign]) => sign.test(failure))?.[1] ?? 'sw_error';

/** The owner has done it, or sees it at once. */
const seenReasons = ['', 'restart', 'source_window_closed'];

/** What has paused a capture by itself; empty when nothing has. */
export const pauseFailure = ({
  status,
  pause_reason = '',
  last_error = '',
}: Pick<CaptureStatus, 'status' | 'pause_reason' | 'last_error'>): string =>
  status === 'paused' && !seenReasons.includes(pause_reason) ? `${last_error} ${pause_reason}` : '';
