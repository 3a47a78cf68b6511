// What the owner is told of a capture that has paused by itself, wherever they are looking.

/** What it waits for: a sign-in to the application or to the platform, one of the two, or the owner. */
export type PauseNotice = 'login' | 'session' | 'failed' | 'unreachable' | 'unfinished' | 'slept';

const notices: Record<string, PauseNotice> = {
  login: 'login',
  login_required: 'login',
  sign_in_required: 'session',
  finalize_failed: 'unfinished',
  computer_suspended: 'slept',
};

/** Nothing when the owner has closed its window: they are back in the main window, where it says so. */
export function pauseNotice(reason: string, failure = ''): PauseNotice | undefined {
  if (/window_closed|tab closed/.test(failure)) return undefined;
  return notices[reason] ?? (/upload: /.test(failure) ? 'unreachable' : 'failed');
}
