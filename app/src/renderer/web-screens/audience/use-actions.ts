import { useRef, useState } from 'react';
import { isUnanswered } from '../../shared/unanswered.ts';
import { useFocusBack } from '../kit/index.ts';
import { useI18n, useScreen } from '../runtime/index.ts';
import type { ActionResult } from './audience.ts';
import type { Copy } from './copy.ts';

/** Long enough for two sentences. */
const TOLD_MS = 8000;

/** Runs one action of the page at a time. `changed` reads again what it may have changed. */
export function useActions(tx: Copy, changed: () => Promise<unknown>) {
  const { toast } = useScreen();
  const { t } = useI18n();
  const [busy, setBusy] = useState('');
  const isRunning = useRef(false);
  useFocusBack(!!busy);

  async function run(key: string, step: () => Promise<ActionResult>) {
    if (isRunning.current) throw new Error(tx('status.loading'));
    isRunning.current = true;
    setBusy(key);
    try {
      const result = await step();
      if (result === false) return;
      await changed();
      toast(result?.message ?? t('statusWords.done'), 'ok', TOLD_MS);
    } catch (failure) {
      if (isUnanswered(failure)) await changed(); // the owner sees at once whether it was done
      throw failure;
    } finally {
      isRunning.current = false;
      setBusy('');
    }
  }

  async function tryRun(key: string, step: () => Promise<ActionResult>) {
    try {
      await run(key, step);
    } catch (failure) {
      toast(Object(failure).message || tx('error.actionFailed'), 'error', TOLD_MS);
    }
  }

  return { busy, run, tryRun };
}
