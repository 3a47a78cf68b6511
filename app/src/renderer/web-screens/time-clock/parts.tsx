import type { ReactNode } from 'react';
import { Loaded, type LoadedProps } from '../kit/index.ts';
import { timeClockErrorText } from './errors.ts';
import { t } from './words.ts';

/** `Loaded` with this screen's texts. */
export const TimeClockLoaded = <Answer,>(
  props: Omit<LoadedProps<Answer>, 'errorText' | 'retryLabel' | 'loadingLabel'>,
) => <Loaded errorText={timeClockErrorText} retryLabel={t('retry')} loadingLabel={t('loading')} {...props} />;

interface FormButtonsProps {
  busy: boolean;
  /** Whether the form can't be sent; by default while `busy`. */
  disabled?: boolean;
  onCancel(): void;
  /** What the button says that sends the form. */
  children: ReactNode;
}

/** The last two buttons of a dialog with a form. */
export const FormButtons = ({ busy, disabled = busy, onCancel, children }: FormButtonsProps) => (
  <>
    <button type="button" disabled={busy} onClick={onCancel}>
      {t('cancel')}
    </button>
    <button type="submit" className="primary" disabled={disabled}>
      {children}
    </button>
  </>
);
