import type { Budget, Budgets, BudgetScope } from '../../../../shared/records/panel.ts';
import type { Values } from '../../../controls/kept-fields.ts';
import { meter } from '../../../controls/meter.ts';
import { actionButton, panelCard } from '../../../controls/panel-card.ts';
import { panelForm } from '../../../controls/panel-form.ts';
import { saveOver } from '../../../controls/save-over.ts';
import { h, type Props } from '../../../shared/h.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { formatNumber, readAmount } from '../../../words/figures.ts';
import { panelCopy } from '../../ground/panel-copy.ts';
import { t } from './words.ts';

/** The business or an agent, with its monthly cap. Without `use` there is no cap. */
export interface Budgeted {
  scope: BudgetScope;
  id: string;
  name: string;
  use?: Budget;
  warnAt: number;
}

/** The monthly cap of a business or an agent, and what was spent. Undefined if there is no cap. */
const useOf = ({ businesses, agents }: Budgets, scope: BudgetScope, id: string) =>
  (scope === 'business' ? businesses : agents)?.find((one) => one.id === id);

const capOf = (use?: Budget) => ({ cap: String(use?.limit ?? '') });

/** The least percentage shown, so that a cap with nothing spent is still visible as a bar. */
const LEAST_FILL = 2;

export function budgetRow({ scope, id, name }: Budgeted, readAgain: () => Promise<void>): LiveRow<Budgeted> {
  const own = qv2OfOpenBusiness();
  const bar = meter(() => t('budget_bar', { name }));
  const cap = wholeNumber({
    placeholder: () => t('budget_placeholder'),
    ariaLabel: () => t('budget_field', { name }),
  });

  /** Runs a change and disables the other button meanwhile. */
  async function change(act: () => Promise<unknown>, other: HTMLElement) {
    other.ariaDisabled = 'true';
    try {
      if (!(await act())) return false;
      await readAgain();
      return true;
    } finally {
      other.ariaDisabled = null;
    }
  }
  async function removeCap() {
    await own.budgetSet(scope, id, 0);
    kept!.end();
    return true;
  }
  /** Saves the cap. Asks first if a colleague has changed the cap since the owner began to change it. */
  const saveCap = () =>
    saveOver<Values, unknown>(kept!, {
      read: async () => capOf(useOf(await own.budgets(), scope, id)),
      write: () => own.budgetSet(scope, id, cap.typed()),
      nameOf: () => name,
    });
  const clear: HTMLElement = actionButton(
    'ghost',
    () => t('budget_clear'),
    () => change(removeCap, go),
  );
  const { form, go, actions, kept } = panelForm({
    className: 'budget-form',
    fields: cap.field,
    submit: () => t('save'),
    keeps: { ...panelCopy('budgets_title', 'budget', `${scope} ${id}`), fields: { cap: cap.field } },
    check: () => !(cap.typed() > 0) && [cap.field, () => t('budget_range')],
    send: () => change(saveCap, clear),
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
    kept!.mergeRecord(capOf(use));
  }
  return { row, update };
}

/** A text field for a number. `typed` rounds it to a whole one, and returns NaN for a text that is no number. */
export function wholeNumber(props: Props) {
  // a text field, because the browser's own number field would read "2,50" as 250
  const field = h('input', { dir: 'ltr', inputMode: 'numeric', autocomplete: 'off', ...props });
  return { field, typed: () => Math.round(readAmount(field.value) ?? NaN) };
}
