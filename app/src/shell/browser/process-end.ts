import type { Connection, Session } from './pipe.ts';

/**
 * Calls the listener each time the process of a page ends, with the reason: "crashed", "killed", "oom", "abnormal" or
 * "clean-exit". The reason comes by the browser's own DevTools session, since the page's session doesn't get it.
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
