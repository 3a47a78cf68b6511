// Picks the sentence that tells the owner why a capture of another application has failed.
import type { CaptureStatus } from './records/capture.ts';

/** The first pattern that matches a failure's code decides which sentence is shown. */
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
  [/^(?:ENOSPC|EDQUOT)\b/, 'err_disk_full'],
] as const;

export type CaptureFailureWord = (typeof words)[number][1] | 'sw_error';

export const captureFailureWord = (failure: string): CaptureFailureWord =>
  words.find(([sign]) => sign.test(failure))?.[1] ?? 'sw_error';

/** Reasons for a pause that need no message: the owner has paused the capture, or sees why it stopped. */
const seenReasons = ['', 'restart', 'source_window_closed'];

/**
 * Reasons that only say that something failed, so `last_error` tells what. With other reasons, `last_error` may be
 * about an earlier failure.
 */
const bareReasons = ['capture_failed', 'finalize_failed'];

/** The failure that has paused a capture. Empty if the capture isn't paused, or was paused without a failure. */
export const pauseFailure = ({
  status,
  pause_reason = '',
  last_error = '',
}: Pick<CaptureStatus, 'status' | 'pause_reason' | 'last_error'>): string => {
  if (status !== 'paused' || seenReasons.includes(pause_reason)) return '';
  return bareReasons.includes(pause_reason) ? `${last_error} ${pause_reason}` : pause_reason;
};
