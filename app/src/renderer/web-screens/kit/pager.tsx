import { useI18n } from '../runtime/index.ts';
import { formatCount } from './times.ts';
import { IconButton } from './icon-button.tsx';

interface PagerProps {
  /** The number of the current page, counted from 0. */
  page: number;
  setPage(page: number): void;
  /** The number of rows on all pages together. */
  count: number;
  size?: number;
  disabled?: boolean;
}

/** The number of the last page of a list with `count` rows, counted from 0. */
export const lastPage = (count: number, size: number) => Math.max(0, Math.ceil(count / size) - 1);

/** Says which rows are shown, with buttons to the other pages. Draws nothing for an empty list. */
export function Pager({ page, setPage, count, size = 50, disabled }: PagerProps) {
  const { say, lang } = useI18n();
  if (!count) return null;
  const [first, last] = [page * size + 1, Math.min((page + 1) * size, count)];
  const step = (label: string, by: number, isOff: boolean) => (
    <IconButton
      icon="chevron"
      turns
      label={label}
      className={by < 0 ? 'ghost web-back' : 'ghost'}
      disabled={disabled || isOff}
      onClick={() => setPage(page + by)}
    />
  );
  return (
    <nav className="web-pager" aria-label={say('Result pages')} data-each-click="">
      <span role="status">
        {say('{first}–{last} of {count}', {
          first: formatCount(first, lang),
          last: formatCount(last, lang),
          count: formatCount(count, lang),
        })}
      </span>
      {step(say('Previous'), -1, page === 0)}
      {step(say('Next'), 1, last >= count)}
    </nav>
  );
}
