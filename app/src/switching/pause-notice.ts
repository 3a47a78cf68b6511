// Chooses the notice that the owner gets when a capture has paused without their doing.
import { captureFailureWord, pauseFailure, type CaptureFailureWord } from '../shared/capture-failure.ts';

/**
 * Why a capture has paused. The owner may have to sign in to the application (`login`) or to the platform (`session`),
 * or free disk space (`full`). The platform couldn't be reached (`unreachable`), or didn't take the captured data
 * (`refused`). `unfinished`: all is captured, but the platform couldn't be reached to end the capture.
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
  err_disk_full: 'full',
};

/** The notice for a pause. Undefined if the owner has paused the capture, or sees in the main window why it paused. */
export function pauseNotice(pause_reason: string, last_error?: string): PauseNotice | undefined {
  const failure = pauseFailure({ status: 'paused', pause_reason, last_error });
  return failure ? (notices[captureFailureWord(failure)] ?? 'failed') : undefined;
}
