import { Loaded, type LoadedProps } from '../kit/index.ts';
import { timeClockErrorText } from './errors.ts';
import { t } from './words.ts';

/** `Loaded` with this screen's texts. */
export const TimeClockLoaded = <Answer,>(
  props: Omit<LoadedProps<Answer>, 'errorText' | 'retryLabel' | 'loadingLabel'>,
) => <Loaded errorText={timeClockErrorText} retryLabel={t('retry')} loadingLabel={t('loading')} {...props} />;
