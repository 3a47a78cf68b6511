// Parts of the kit, with this screen's texts.
import { Loaded, type LoadedProps } from '../kit/index.ts';
import { timeClockErrorText } from './errors.ts';
import { t } from './words.ts';

export { UserText } from '../kit/index.ts';

export const TimeClockLoaded = <Answer,>(
  props: Omit<LoadedProps<Answer>, 'errorText' | 'retryLabel' | 'loadingLabel'>,
) => <Loaded errorText={timeClockErrorText} retryLabel={t('retry')} loadingLabel={t('loading')} {...props} />;

export const Tag = ({ text, tone = '' }: { text: string; tone?: '' | 'warn' | 'bad' | 'accent' }) => (
  <span className={`ns-badge ${tone}`}>{text}</span>
);
