import { recordCrash } from './foundation/crash-log.ts';
import { startApp } from './main.ts';

try {
  await startApp({ buildFolder: import.meta.dirname });
} catch (failure) {
  // Left to the crash log alone, the process would go on without a window and keep every later launch out.
  console.error(failure);
  recordCrash('main_exception', failure, { where: 'starting' });
  process.exit(1);
}
