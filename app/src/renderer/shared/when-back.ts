import { qv2 } from './qv2.ts';

/**
 * What couldn't be read while nothing got through is read again by itself once the platform answers, as long as `note`
 * stands there and says so.
 */
export function retryWhenBack(note: Element, retry: () => unknown) {
  const stop = qv2.onBack(() => {
    stop();
    if (note.isConnected) void retry();
  });
}
