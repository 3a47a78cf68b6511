import { expect, test } from 'vitest';
import { captureFailureWord, pauseFailure } from './capture-failure.ts';

test.each([
  ['', 'capture upload: platform_no_answer', ''], // the owner paused this capture, an hour after an upload was lost
  ['source_window_closed', '', ''],
  ['capture_failed', 'capture upload: platform_no_answer', 'sw_no_answer'],
  ['capture_failed', 'capture upload: POST /api -> 403', 'sw_refused'],
  ['finalize_failed', 'platform_no_answer', 'sw_unfinished'],
  ['finalize_failed', 'platform_refused: PATCH /api -> 409', 'sw_refused'],
  ['finalize_failed', 'sign_in_required', 'sw_session_required'],
  ['computer_suspended', 'network upload: platform_no_answer', 'sw_slept'],
  ['login', 'source_login', 'sw_login_visible'],
  ['capture_failed', 'source_http_503', 'sw_load_failed'],
  ['capture_failed', 'ENOSPC: no space left on device, write', 'err_disk_full'],
  // these pauses have nothing to do with the upload that was lost before
  ['source_crashed', 'capture upload: platform_no_answer', 'sw_load_failed'],
  ['login_required', 'network upload: platform_no_answer', 'sw_login_visible'],
])('a capture that is paused by "%s" after "%s" says %s', (pause_reason, last_error, word) => {
  const failure = pauseFailure({ status: 'paused', pause_reason, last_error });
  expect(failure && captureFailureWord(failure)).toBe(word);
});
