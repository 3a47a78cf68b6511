// Parts shared by the cards, rows, sheet and forms for tenders and proposals.
import { dollars, joined } from '../../words/figures.ts';
import { isolate, inOwnDirection } from '../../words/isolate.ts';
import { badge, fmtDay, h, isKeyOf, type Child } from '../host/index.ts';
import { status } from '../kits/account/index.ts';
import { t } from './words.ts';

const tones = {
  open: 'ok',
  in_progress: 'accent',
  selecting: 'warn',
  completed: 'ok',
  cancelled: 'bad',
  submitted: 'accent',
  selected: 'ok',
  rejected: 'bad',
} as const;

export const stateBadge = (state: string) =>
  isKeyOf(tones, state) ? badge(t(`acc_hub_st_${state}`), tones[state]) : badge(state, 'accent');

export const titleOf = ({ title }: { title: string }) => title || t('acc_hub_untitled');

export const titleLine = (of: { title: string; status: string }, ...marks: Child[]) =>
  h('span.app-hub-title', h('bdi', { 'data-row-name': '' }, titleOf(of)), marks, stateBadge(of.status));

/** An amount of money, always in dollars, whatever currency a tender names. */
export const amountText = (amount: number) => isolate(dollars(amount, undefined, true));

export const price = (amount: number) => h('span.app-hub-paid', amountText(amount));

export const budgetText = (amount: number) =>
  amount > 0 ? price(amount) : h('span.muted', t('acc_hub_budget_open'));

export const nameOf = (name: string) => inOwnDirection(name || t('acc_hub_anonymous'));

export const byLine = (name: string, time: string) =>
  h('span.ns-faint', joined(t('acc_hub_by', { name: nameOf(name) }), fmtDay(time)));

export const proposalCount = (n: number) =>
  t(n === 1 ? 'acc_hub_proposals_n_one' : 'acc_hub_proposals_n', { n });

export const dueLine = (deadline: string) =>
  !!deadline && t('acc_hub_deadline_on', { date: fmtDay(deadline) });

export const description = (text: string) => !!text.trim() && h('span.app-hub-text', { dir: 'auto' }, text);

export const tag = (text: string, ...after: Child[]) => h('span.app-hub-tag', h('bdi', text), after);

export const tile = (value: Child, label: string) =>
  h('.app-hub-tile', h('strong', [value]), h('span.ns-faint', label));

/** A text box for an amount. In a number field, the browser would read "2,50" as 250. */
export const amountBox = () =>
  h('input', { inputMode: 'decimal', dir: 'ltr', autocomplete: 'off', value: '0' });

export function sayWrongAmount(line: HTMLElement, box: HTMLElement) {
  status(line, t('acc_hub_amount_wrong'), 'error');
  box.focus();
}
