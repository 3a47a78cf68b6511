import type { Connection, Session } from './pipe.ts';

/**
 * Tells each time that the process behind a page ends, and how: "crashed", "killed", "oom", "abnormal" or "clean-exit".
 * The page's own session only hears that it happened; the browser's also hears why.
 */
export function onProcessEnd(
  { browser }: Connection,
  page: Session,
  pageTarget: string,
  listener: (reason: string, exitCode: number) => void,
) {
  const stop = browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    if (targetId === pageTarget) listener(status === 'normal' ? 'clean-exit' : status, errorCode);
  });
  page.on('Inspector.detached', stop);
}
