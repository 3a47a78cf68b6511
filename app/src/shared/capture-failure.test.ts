import { expect, test } from 'vitest';
import { captureFailureWord, pauseFailure } from './capture-failure.ts';

test.each([
  ['', 'capture upload: platform_no_answer', ''], // the owner's own pause, an hour after a lost upload
  ['source_window_closed', '', ''],
  ['capture_failed', 'capture upload: platform_no_answer', 'sw_no_answer'],
  ['capture_failed', 'capture upload: PATCH /api -> 403', 'sw_error'],
  ['finalize_failed', 'platform_no_answer', 'sw_unfinished'],
  ['finalize_failed', 'PATCH /api -> 409', 'sw_error'],
  ['finalize_failed', 'PATCH /api -> 401', 'sw_session_required'],
  ['computer_suspended', 'network upload: platform_no_answer', 'sw_slept'],
  ['login', 'source_login', 'sw_login_visible'],
  ['capture_failed', 'source_http_503', 'sw_load_failed'],
])('a capture that is paused by "%s" after "%s" says %s', (pause_reason, last_error, word) => {
  const failure = pauseFailure({ status: 'paused', pause_reason, last_error });
  expect(failure && captureFailureWord(failure)).toBe(word);
});
