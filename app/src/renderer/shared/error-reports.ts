// Reports unhandled errors of a page to the crash log. The owner doesn't see them.
import { cut } from '../../shared/cut.ts';
import { MAX_MESSAGE, MAX_STACK, MAX_WHERE } from '../../shared/records/problem.ts';
import { qv2 } from './qv2.ts';

/** Starts to report the page's errors. Call it before anything else in a page. */
export function startErrorReports() {
  window.addEventListener('error', ({ message, error, filename, lineno, colno }) => {
    void reportWindowError(message, error?.stack, `${filename}:${lineno}:${colno}`);
  });
  window.addEventListener('unhandledrejection', ({ reason }) => {
    void reportWindowError(reason?.message || reason, reason?.stack, 'promise');
  });
}

async function reportWindowError(message: unknown, stack: unknown, source: string) {
  try {
    await qv2.reportError({
      message: cut(message, MAX_MESSAGE),
      stack: cut(stack, MAX_STACK),
      source: cut(source, MAX_WHERE),
    });
  } catch {
    // an error here would be reported again, endlessly
  }
}
