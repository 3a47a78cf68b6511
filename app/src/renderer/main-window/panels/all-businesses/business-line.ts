// The row of a business: its most important fact and, once expanded, its details.
import type { BusinessStanding } from '../../../../shared/records/business.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { formatNumber } from '../../../words/figures.ts';
import { details } from './business-details.ts';
import { figure, nameOfBusiness } from './business-parts.ts';
import { counted } from './figures.ts';
import { goTo } from './go-to.ts';
import { runsOnItsOwn, status } from './standing.ts';
import { t } from './words.ts';

interface Shown {
  /** The record of the business. An update changes this object instead of replacing it. */
  business: BusinessStanding;
  isOpen: boolean;
  waiting: number;
}

export function businessLine(toggle: () => void, onSaved: () => void): LiveRow<Shown> {
  let business: BusinessStanding;
  let inside: ReturnType<typeof details> | undefined;
  const head = button('list-row biz-head', undefined, () =>
    business.unread ? goTo({ businessId: business.id }) : toggle(),
  );
  const row = h('li.biz-line', { tabIndex: -1 }, head);
  const draw = whenDifferent();

  function update(shown: Shown) {
    ({ business } = shown);
    const { isOpen } = shown;
    draw([shown, status(business), nameOfBusiness(business.id, business.name)], () => {
      head.ariaExpanded = business.unread ? null : String(isOpen);
      fill(head, headParts(shown));
    });
    if (isOpen && !inside) row.append((inside = details(business, onSaved)).node);
    if (inside && inside.node.hidden === isOpen) inside.node.hidden = !isOpen;
    if (isOpen) inside?.update();
  }
  return { row, update };
}

function headParts({ business, isOpen, waiting }: Shown) {
  const figures = isOpen ? [] : counted(business).filter(({ now }) => now);
  return [
    h(
      'span.meta',
      h(
        'span.biz-title',
        h('bdi.name', { 'data-row-name': '' }, () => nameOfBusiness(business.id, business.name)),
        runsOnItsOwn(business) &&
          h('span.biz-tag', { title: () => t('biz_auto') }, iconEl('bolt', 12), () => t('biz_auto_short')),
      ),
      !isOpen && statusLine(business),
    ),
    figures.slice(0, 2).map((number) => figure(number, business)),
    h(
      'span.biz-waiting',
      waiting > 0 && h('span.biz-count', { title: () => t('biz_needs') }, formatNumber(waiting)),
    ),
    iconEl('chevron', 16),
  ];
}

function statusLine(business: BusinessStanding) {
  const { kind, text } = status(business);
  if (kind === 'unread') return h('span.sub', () => t('biz_unread'));
  if (!kind && !text) return null;
  return h(
    'span.biz-status',
    kind === 'late' && h('span.biz-late', () => `${t('biz_late')}: `),
    h('bdi.sub', text),
  );
}
