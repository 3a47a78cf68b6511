import type { CaptureStatus } from '../../../../shared/records/capture.ts';
import type { CaptureWord } from '../../../words/capture-words.ts';

const sentences: [sign: RegExp, key: CaptureWord][] = [
  [/sign_in_required|\b401\b/, 'sw_session_required'],
  [/computer_suspended/, 'sw_slept'],
  [/platform_no_answer finalize_failed/, 'sw_unfinished'],
  [/platform_no_answer|upload: /, 'sw_no_answer'],
  [/invalid_source_url|credential_in_url|invalid url|platform_is_not_source/i, 'sw_invalid_source'],
  [/finish_source_login|source_login/, 'sw_login_visible'],
  [/return_to_source_after_login/, 'sw_return_source'],
  [/source_changed/, 'sw_source_changed'],
  [/open_source_first/, 'sw_source_login'],
  [/finish_current_capture/, 'sw_finish_active'],
  [/source_load_failed|source_blank|source_http_|\bERR_|source_crashed|debugger_detached/, 'sw_load_failed'],
  [/source_still_loading/, 'sw_still_loading'],
  [/source_loading/, 'sw_loading'],
];

/** The sentence for a failure's code. The code itself stands among the details. */
export const switchingErrorKey = (failure: string): CaptureWord =>
  sentences.find(([sign]) => sign.test(failure))?.[1] ?? 'sw_error';

/** What the owner has done, or sees at once. */
const untold = ['', 'restart', 'source_window_closed'];

/** What paused the capture by itself, and is told without any act having failed. */
export const captureFailure = ({ status, pause_reason = '', last_error = '' }: CaptureStatus) =>
  status === 'paused' && !untold.includes(pause_reason) ? `${last_error} ${pause_reason}` : '';
