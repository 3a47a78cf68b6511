// What the owner is told of a capture that has paused by itself, wherever they are looking.
import { captureFailureWord, type CaptureFailureWord } from '../shared/capture-failure.ts';

/** What it waits for: a sign-in to the application or to the platform, one of the two, or the owner. */
export type PauseNotice = 'login' | 'session' | 'failed' | 'unreachable' | 'unfinished' | 'slept';

const notices: Partial<Record<CaptureFailureWord, PauseNotice>> = {
  sw_login_visible: 'login',
  sw_session_required: 'session',
  sw_no_answer: 'unreachable',
  sw_unfinished: 'unfinished',
  sw_slept: 'slept',
};

/** Nothing when the owner has closed its window: they are back in the main window, where it says so. */
export function pauseNotice(reason: string, failure = ''): PauseNotice | undefined {
  if (/window_closed|tab closed/.test(failure)) return undefined;
  return notices[captureFailureWord(`${failure} ${reason}`)] ?? 'failed';
}
