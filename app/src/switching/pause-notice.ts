// What the owner is told of a capture that has paused by itself, wherever they are looking.
import { captureFailureWord, pauseFailure, type CaptureFailureWord } from '../shared/capture-failure.ts';

/** What it waits for: a sign-in to the application or to the platform, one of the two, room on the disk, or the owner. */
export type PauseNotice =
  'login' | 'session' | 'failed' | 'full' | 'unreachable' | 'refused' | 'unfinished' | 'slept';

const notices: Partial<Record<CaptureFailureWord, PauseNotice>> = {
  sw_login_visible: 'login',
  sw_session_required: 'session',
  sw_no_answer: 'unreachable',
  sw_refused: 'refused',
  sw_unfinished: 'unfinished',
  sw_slept: 'slept',
  sw_disk_full: 'full',
};

/** Nothing when the owner has closed its window: they are back in the main window, where it says so. */
export function pauseNotice(pause_reason: string, last_error?: string): PauseNotice | undefined {
  const failure = pauseFailure({ status: 'paused', pause_reason, last_error });
  return failure ? (notices[captureFailureWord(failure)] ?? 'failed') : undefined;
}
