import { useCallback, useState } from 'react';
import { useOneAtATime } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import { phoneErrorText } from '../errors.ts';
import type { FlowTask } from '../panel-props.ts';

/** One action at a time for the whole editor, with what it last had to say. */
export function useFlowTask() {
  const { say } = useI18n();
  const { running, run } = useOneAtATime();
  const [error, setError] = useState('');
  const [notice, setNotice] = useState('');

  const task = useCallback<FlowTask>(
    (action) =>
      run(
        'task',
        async () => {
          setError('');
          setNotice('');
          await action();
        },
        (failure) => setError(phoneErrorText(failure, say)),
      ),
    [run, say],
  );
  return { task, busy: !!running, error, forgetError: () => setError(''), notice, setNotice };
}
