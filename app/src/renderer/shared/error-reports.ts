// What fails unnoticed in a page goes to the crash log, never to the owner's face.
import { cut } from '../../shared/cut.ts';
import { MAX_MESSAGE, MAX_STACK, MAX_WHERE } from '../../shared/records/problem.ts';
import { qv2 } from './qv2.ts';

/** The first thing a page starts. */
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
    // let through, it would be reported in its turn, without end
  }
}
