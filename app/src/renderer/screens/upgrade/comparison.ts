// All features, whether a plan has them or not, in the same rows for every plan, to compare cards side by side.
import { iconEl } from '../../look/icons.ts';
import { formatNumber } from '../../words/figures.ts';
import { h, type Child } from '../host/index.ts';
import {
  capabilityRows,
  count,
  groupRows,
  productRows,
  type CapabilityRow,
  type PlanRecord,
  type ProductRow,
} from '../kits/plan-rules/index.ts';
import { t } from './words.ts';

type Mark = 'yes' | 'no' | 'paid' | 'unknown';
const MARKS = { yes: 'check', no: 'close', paid: 'card', unknown: 'more' };

export function matrix(plan: PlanRecord): HTMLElement[] {
  return groupRows().map(({ group, title, grants, features }) => {
    const { lead, tail } = capabilityRows(group, plan);
    return h(
      'section',
      h('h4', t(title)),
      h(
        'ul',
        lead.map(capabilityRow),
        grants.map(({ label, amount, format }) => {
          const value = count(amount(plan)) ?? 0;
          return row(value > 0 ? 'yes' : 'no', t(label), figure(value > 0 ? format(value) : '0'));
        }),
        features.map(({ features, label }) => {
          const has = features.some((id) => plan.feature_ids?.includes(id));
          return row(has ? 'yes' : 'no', label(plan), has ? included() : excluded());
        }),
        productRows(group, plan).map(productRow),
        tail.map(capabilityRow),
      ),
    );
  });
}

const row = (mark: Mark, label: string, end: Child) =>
  h('li', { class: `upgrade-${mark}` }, iconEl(MARKS[mark], 13), h('span', label), end);

/** Keeps the order of "20 GB" in right-to-left text. */
const figure = (text: string) => h('b', { dir: 'ltr' }, text);
const faint = (text: string) => h('span.ns-faint', text);
const included = () => faint(t('upgrade.clarity.included'));
const excluded = () => faint(t('upgrade.clarity.excluded'));
const unknown = () => faint(t('upgrade.clarity.unknown'));

function capabilityRow({ label, state, value, status, params = {} }: CapabilityRow) {
  const filled = Object.fromEntries(
    Object.entries(params).map(([name, given]) => [
      name,
      typeof given === 'number' ? formatNumber(given) : given,
    ]),
  );
  const mark = state === 'included' ? 'yes' : state;
  if (value) return row(mark, t(label), h('b', t(value, filled)));
  if (state === 'unknown') return row(mark, t(label), unknown());
  return row(mark, t(label), status ? faint(t(status, filled)) : included());
}

function productRow({ label, isIncluded, status, amount }: ProductRow) {
  const mark = isIncluded ? 'yes' : 'no';
  if (!amount) return row(mark, t(label), status ? faint(t(status)) : isIncluded ? included() : excluded());
  if (amount.value === undefined) return row('unknown', t(label), unknown());
  return row(mark, t(label), figure(amount.isBytes ? gigabytes(amount.value) : formatNumber(amount.value)));
}

export const gigabytes = (bytes: number) => `${formatNumber(bytes / 1e9)} GB`;
