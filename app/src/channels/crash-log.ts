/** Channels of the crash log. */
import { clearCrashes, listCrashes, recordRenderer } from '../foundation/crash-log.ts';
import { sendCrashReport } from '../session/crash-report.ts';
import { answer } from './registry.ts';

export function registerCrashLogChannels() {
  answer('crash:list', () => ({ entries: listCrashes() }));
  answer('crash:send', sendCrashReport);
  answer('crash:clear', () => {
    clearCrashes();
    return true;
  });
  answer('crash:renderer-error', (payload) => {
    recordRenderer(payload);
    return true;
  });
}
