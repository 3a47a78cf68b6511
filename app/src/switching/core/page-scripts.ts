// Registers scripts that run in every document of the captured application before its own code: a hook that records
// requests if no debugger is attached, and a guard that keeps test values in forms from being sent.
import { messageOf } from '../../shared/error-mark.ts';
import type { Crawl } from './crawl-record.ts';
import type { CaptureHost } from './host.ts';
import type { Report } from './report.ts';

const NET_HOOK = 'qve2-switching-nethook';
const HOOK_FILE = 'switching/nethook';
const FILL_GUARD = 'qve2-switching-fillguard';
const FILL_GUARD_FILE = 'switching/fillguard';

export function makePageScripts(
  crawl: Crawl,
  host: CaptureHost,
  report: Report,
  isAttached: () => boolean,
  filling: { disabled: string },
) {
  let hasHook = false;

  /** Registers a script, and returns whether that worked. The browser drops it when the window or connection closes. */
  async function register(id: string, file: string): Promise<boolean> {
    const stands = (otherwise: boolean) =>
      host.scripting.getRegisteredContentScripts({ ids: [id] }).then(
        (found) => found.length > 0,
        () => otherwise,
      );
    if (await stands(false)) return true;
    const matches = crawl.now.allowedOrigins.map((origin) => `${origin.replace(/\/$/, '')}/*`);
    const script = { id, matches, js: [file], runAt: 'document_start', world: 'MAIN' };
    await host.scripting.unregisterContentScripts({ ids: [id] });
    await host.scripting.registerContentScripts([
      { ...script, allFrames: true, persistAcrossSessions: false },
    ]);
    return stands(true);
  }

  return {
    /** Registers the guard that keeps a form's test values from being sent. If that fails, no form is filled. */
    async registerFillGuard() {
      if (!crawl.now.settings.fillForms || filling.disabled) return;
      try {
        if (await register(FILL_GUARD, FILL_GUARD_FILE)) return;
        filling.disabled = 'the neutraliser did not register';
        report.say('warn', 'חוסם המילוט לא נרשם — מילוי טפסים כבוי');
      } catch {
        filling.disabled = 'the escape-route neutraliser could not be registered';
        report.say('warn', 'לא הצלחתי להתקין את חוסם המילוט — מילוי טפסים כבוי לשארית הסריקה');
      }
    },
    async registerHook() {
      try {
        hasHook = await register(NET_HOOK, HOOK_FILE);
        if (!hasHook) report.say('warn', 'מאזין הרשת לא נרשם');
      } catch (failure) {
        hasHook = false;
        report.say('warn', `לא הצלחתי להתקין מאזין רשת מוקדם: ${messageOf(failure).slice(0, 60)}`);
      }
    },
    /**
     * Adds the hook that records requests to a page that has already loaded. The requests that the page sent before are
     * missing.
     */
    async injectHookLate() {
      if (hasHook || isAttached()) return;
      const target = { tabId: crawl.now.tabId ?? '', allFrames: true };
      try {
        await host.scripting.executeScript({ target, files: [HOOK_FILE], world: 'MAIN' });
        report.say('warn', 'מאזין הרשת הותקן מאוחר — בקשות שנשלחו בזמן טעינת הדף לא נקלטו');
      } catch {
        // the hook is added to the next page instead
      }
    },
    async unregisterScripts() {
      hasHook = false;
      await host.scripting.unregisterContentScripts({ ids: [NET_HOOK, FILL_GUARD] }).catch(() => {});
    },
  };
}
