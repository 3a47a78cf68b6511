import { messageOf } from '../../../shared/error-mark.ts';
import { isUnanswered } from '../../shared/unanswered.ts';
import { useOneAction } from '../kit/index.ts';
import { useI18n, useScreen } from '../runtime/index.ts';
import type { ActionResult } from './audience.ts';
import type { Translate } from './words.ts';

/** How long a toast shows: enough for two sentences. */
const TOLD_MS = 8000;

/** Runs the page's actions: toasts tell their outcome, and `readAllAgain` reads again what they may have changed. */
export function useActions(tx: Translate, readAllAgain: () => Promise<unknown>) {
  const { toast } = useScreen();
  const { t } = useI18n();
  const { busy, run: runAlone } = useOneAction();

  async function runInDialog(step: () => Promise<ActionResult>) {
    try {
      const result = await step();
      if (result === false) return;
      await readAllAgain();
      toast(result?.message ?? t('statusWords.done'), 'ok', TOLD_MS);
    } catch (failure) {
      if (isUnanswered(failure)) await readAllAgain(); // the lists then show whether the change was made
      throw failure;
    }
  }
  const tell = (failure: unknown) => toast(messageOf(failure) || tx('error.actionFailed'), 'error', TOLD_MS);
  const run = (step: () => Promise<ActionResult>) => runAlone(() => runInDialog(step).catch(tell));

  return { busy, run, runInDialog };
}
