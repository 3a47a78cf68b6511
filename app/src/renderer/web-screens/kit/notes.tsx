// What is shown in place of content while it loads, or when loading failed.
import type { ComponentProps, ReactNode } from 'react';
import { useI18n } from '../runtime/index.ts';

/** Outlines of rows that are loading. */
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

/** An error, with a button if the owner can try again. */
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

/** Why something failed, or nothing if there is no text. */
export const Failure = ({ children, ...more }: ComponentProps<'p'>) =>
  children ? (
    <p className="failure" role="alert" {...more}>
      {children}
    </p>
  ) : null;

/** The text that an action returned, or why it failed. It stays in sight when the owner scrolls. */
export const Outcome = ({ notice, error }: { notice?: string; error?: string }) => (
  <>
    {notice && (
      <p className="web-told" role="status">
        {notice}
      </p>
    )}
    <Failure className="failure web-told">{error}</Failure>
  </>
);
