import type { Budget, BudgetScope } from '../../../../shared/records/panel.ts';
import { meter } from '../../../controls/meter.ts';
import { actionButton, panelCard } from '../../../controls/panel-card.ts';
import { panelForm } from '../../../controls/panel-form.ts';
import { h, type Props } from '../../../shared/h.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { formatNumber, readAmount } from '../../../words/figures.ts';
import { panelCopy } from '../../ground/panel-copy.ts';
import { t } from './words.ts';

/** The business or an agent. Without `use` it has no cap. */
export interface Budgeted {
  scope: BudgetScope;
  id: string;
  name: string;
  use?: Budget;
  warnAt: number;
}

/** So that a cap with nothing spent still shows. */
const LEAST_FILL = 2;

export function budgetRow({ scope, id, name }: Budgeted, readAgain: () => Promise<void>): LiveRow<Budgeted> {
  const own = qv2Here();
  const bar = meter(() => t('budget_bar', { name }));
  const cap = wholeNumber({
    placeholder: () => t('budget_placeholder'),
    ariaLabel: () => t('budget_field', { name }),
  });

  /** 0 removes the cap. Both buttons rest meanwhile. */
  async function setCap(credits: number, other: HTMLElement) {
    other.ariaDisabled = 'true';
    try {
      await own.budgetSet(scope, id, credits);
      if (!credits) kept!.end();
      await readAgain();
    } finally {
      other.ariaDisabled = null;
    }
  }
  const clear: HTMLElement = actionButton(
    'ghost',
    () => t('budget_clear'),
    () => setCap(0, go),
  );
  const { form, go, actions, kept } = panelForm({
    className: 'budget-form',
    fields: cap.field,
    submit: () => t('budget_save'),
    keeps: { ...panelCopy('budgets_title', 'budget', `${scope} ${id}`), fields: { cap: cap.field } },
    check: () => !(cap.typed() > 0) && [cap.field, () => t('budget_range')],
    send: () => setCap(cap.typed(), clear),
  });
  actions.append(clear);
  const { row, show } = panelCard(bar.element, form);
  row.classList.add('budget-row');

  function update({ name, use, warnAt }: Budgeted) {
    const percent = Math.min(100, Math.max(0, Number(use?.pct) || 0));
    show({
      icon: scope === 'business' ? 'hierarchy' : 'person',
      title: name,
      standing: () =>
        use
          ? t('budget_used', { used: formatNumber(use.spent ?? 0), limit: formatNumber(use.limit ?? 0) })
          : t('budget_none'),
    });
    bar.show(Math.max(LEAST_FILL, percent));
    bar.element.ariaValueNow = String(percent);
    bar.element.dataset.level = percent === 100 ? 'full' : percent >= warnAt ? 'warning' : 'fine';
    if (!use && clear === document.activeElement) cap.field.focus({ preventScroll: true });
    bar.element.hidden = clear.hidden = !use;
    kept!.over({ cap: String(use?.limit ?? '') });
  }
  return { row, update };
}

/** A field for a whole number. */
export function wholeNumber(props: Props) {
  // the browser's own number field would make 250 of "2,50"
  const field = h('input', { dir: 'ltr', inputMode: 'numeric', autocomplete: 'off', ...props });
  return { field, typed: () => Math.round(readAmount(field.value) ?? NaN) };
}
