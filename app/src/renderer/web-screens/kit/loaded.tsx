import type { ReactNode } from 'react';
import { messageOf } from '../../../shared/error-mark.ts';
import { useI18n, type Read } from '../runtime/index.ts';
import { ErrorLine, Placeholder } from './notes.tsx';

export interface LoadedProps<Answer> {
  read: Read<Answer>;
  /** Turns a failure into one sentence. By default the platform's own message is shown. */
  errorText?(failure: unknown): string;
  retryLabel?: string;
  loadingLabel?: string;
  /** How many placeholder rows are shown until the answer comes. */
  rows?: number;
  children(answer: Answer): ReactNode;
}

/** Shows a placeholder, an error with a retry, or the answer, which stays if `reload({ quiet: true })` fails. */
export function Loaded<Answer>({
  read: { data, error, reload },
  errorText,
  retryLabel,
  loadingLabel,
  rows,
  children,
}: LoadedProps<Answer>) {
  const { localizeError } = useI18n();
  if (data !== undefined) return children(data);
  if (error === undefined) return <Placeholder label={loadingLabel} rows={rows} />;
  const text = errorText ? errorText(error) : localizeError(messageOf(error));
  return <ErrorLine text={text} retryLabel={retryLabel} onRetry={() => reload()} />;
}
