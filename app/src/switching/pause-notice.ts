// Chooses the notice for a capture that has paused by itself.
import { captureFailureWord, pauseFailure, type CaptureFailureWord } from '../shared/capture-failure.ts';

/**
 * What the capture waits for: a sign-in to the application (`login`) or the platform (`session`), disk space (`full`),
 * or the owner.
 */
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

/** Undefined if the owner closed the window: the main window, which they see then, shows that. */
export function pauseNotice(pause_reason: string, last_error?: string): PauseNotice | undefined {
  const failure = pauseFailure({ status: 'paused', pause_reason, last_error });
  return failure ? (notices[captureFailureWord(failure)] ?? 'failed') : undefined;
}
