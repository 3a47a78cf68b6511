import { useCallback, useRef, useState } from 'react';
import { useI18n } from '../../runtime/index.ts';
import { phoneErrorText } from '../errors.ts';
import type { FlowTask } from '../panel-props.ts';

/** One action at a time for the whole editor, with what it last had to say. */
export function useFlowTask() {
  const { say } = useI18n();
  const isRunning = useRef(false);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const [notice, setNotice] = useState('');

  const task = useCallback<FlowTask>(
    async (action) => {
      if (isRunning.current) return;
      isRunning.current = true;
      setBusy(true);
      setError('');
      setNotice('');
      try {
        await action();
      } catch (failure) {
        setError(phoneErrorText(failure, say));
      }
      isRunning.current = false;
      setBusy(false);
    },
    [say],
  );
  return { task, busy, error, forgetError: () => setError(''), notice, setNotice };
}
