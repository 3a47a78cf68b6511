import type { ReactNode } from 'react';
import { useI18n, type Read } from '../runtime/index.ts';
import { ErrorLine, Placeholder } from './notes.tsx';

export interface LoadedProps<Answer> {
  read: Read<Answer>;
  /** A failure as one sentence. The platform's own where nothing else is given. */
  errorText?(failure: unknown): string;
  retryLabel?: string;
  loadingLabel?: string;
  /** Of the outlines that stand there until the answer comes. */
  rows?: number;
  children(answer: Answer): ReactNode;
}

/** A part that shows one read: waiting, failed with a retry, or there. What is there stays through a quiet failure. */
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
  const text = errorText ? errorText(error) : localizeError(String(Object(error).message ?? error));
  return <ErrorLine text={text} retryLabel={retryLabel} onRetry={() => reload()} />;
}
