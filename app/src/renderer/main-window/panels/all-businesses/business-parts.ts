// Parts used by both the row and the details of a business.
import type { BusinessNumber, BusinessStanding } from '../../../../shared/records/business.ts';
import { h } from '../../../shared/h.ts';
import { joined } from '../../../words/figures.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { lookupLanguage } from '../../../words/lookup.ts';
import { businessDisplayName, businesses } from '../../ground/businesses/index.ts';
import { amount, change } from './figures.ts';
import { t, words } from './words.ts';

/** The business's name as the switcher shows it: after a renaming, the switcher is the first to know the new name. */
export const nameOfBusiness = (id = '', name = '') =>
  businessDisplayName(businesses.items.find((one) => one.id === id) ?? { id, name });

export function figure(number: BusinessNumber, { app_ids }: BusinessStanding): HTMLElement {
  const { now, unit, table, of } = number;
  const key = `biz_n_${number.key}`;
  const moved = change(number);
  const name = () =>
    joined(
      words.has(key)
        ? t(key, { table: table ? inOwnDirection(table) : '' })
        : number.key.replaceAll('_', ' '),
      (app_ids?.length ?? 0) > 1 && of ? inOwnDirection(of) : '',
    );
  return h(
    'span.biz-figure',
    h(
      'span.biz-amount',
      h('bdi', () => amount(now, lookupLanguage(), unit)),
      moved && h('bdi.biz-change', { dir: 'ltr', class: moved.isGood ? 'good' : 'bad' }, moved.mark),
    ),
    h('span.biz-figure-name', name),
  );
}
