// What stands in the place of content: while it loads, and when it didn't.
import type { ReactNode } from 'react';
import { useI18n } from '../runtime/index.ts';

/** The outlines of rows that are on their way. */
export const Placeholder = ({ label, rows = 4 }: { label?: string; rows?: number }) => {
  const { t } = useI18n();
  return (
    <div className="web-placeholder" role="status" aria-busy="true" aria-label={label ?? t('common.loading')}>
      {Array.from({ length: rows }, (_, at) => (
        <span key={at} />
      ))}
    </div>
  );
};

interface ErrorLineProps {
  text: ReactNode;
  retryLabel?: string;
  onRetry?(): unknown;
}

/** One sentence, with a button when there is a way to try again. */
export const ErrorLine = ({ text, retryLabel, onRetry }: ErrorLineProps) => {
  const { t } = useI18n();
  return (
    <div className="fail-note">
      <p className="empty" role="alert">
        {text}
      </p>
      {onRetry && (
        <button type="button" className="ghost" onClick={() => void onRetry()}>
          {retryLabel ?? t('common.retry')}
        </button>
      )}
    </div>
  );
};

/** What an action has answered, or why it failed. */
export const Outcome = ({ notice, error }: { notice: string; error: string }) => (
  <>
    {notice && (
      <p className="web-told" role="status">
        {notice}
      </p>
    )}
    {error && (
      <p className="failure web-told" role="alert">
        {error}
      </p>
    )}
  </>
);
