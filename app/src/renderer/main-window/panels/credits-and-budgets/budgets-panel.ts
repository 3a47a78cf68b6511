// The panel for monthly caps of the business and each agent, and for the percentage at which the owner is warned.
import './credits-and-budgets.css';
import type { Budgets } from '../../../../shared/records/panel.ts';
import type { Values } from '../../../controls/kept-fields.ts';
import { panelForm } from '../../../controls/panel-form.ts';
import { panelList, panelRead } from '../../../controls/panel-read.ts';
import { saveOver } from '../../../controls/save-over.ts';
import { plainAgentName } from '../../../shared/agent-name.ts';
import { h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { fmtDate } from '../../../words/relative-time.ts';
import { managerDisplayName } from '../../chat/agents/index.ts';
import { businesses, qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { openPanel, refreshWith } from '../../ground/layout/index.ts';
import { panelCopy } from '../../ground/panel-copy.ts';
import { state } from '../../ground/window-state.ts';
import { openWithRoster } from '../wait-for-roster/index.ts';
import { budgetRow, wholeNumber, type Budgeted } from './budget-row.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const USUAL_WARNING = 80;

export const openBudgets = () => openWithRoster('budgets_title', showBudgets);

function showBudgets() {
  const own = qv2OfOpenBusiness();
  const body = openPanel('budgets_title');
  const readAgain = (): Promise<void> => reading.read();
  const list = panelList<Budgeted>((budgeted) => budgetRow(budgeted, readAgain), '');
  const threshold = thresholdForm(readAgain);
  const resets = h('p.panel-hint.budget-resets');
  const reading = panelRead({
    name: 'budgets_title',
    content: [list.node, threshold.form, resets],
    load: () => own.budgets(),
    paint(budgets) {
      const { resets_at: at } = budgets;
      list.show(everyBudgeted(budgets));
      threshold.show(budgets);
      localize(resets, () => (at ? t('budget_resets', { date: fmtDate(at, { dateStyle: 'long' }) }) : ''));
    },
  });
  body.append(
    h('p.muted', () => t('budget_intro')),
    reading.node,
  );
  refreshWith(readAgain);
  return reading.read();
}

const ofBusiness = (budgets: Budgets, business = businesses.selected) =>
  budgets.businesses?.find(({ id }) => id === business);

/** The business, the agent that manages all others, then these others in the order of the roster. */
function everyBudgeted(budgets: Budgets): Budgeted[] {
  const warnAt = budgets.warn_pct || USUAL_WARNING;
  const { manager, agents } = state.roster;
  const team = [
    ...(manager ? [{ id: manager.agent_id, name: managerDisplayName() }] : []),
    ...agents.map(({ agent }) => agent),
  ];
  const name =
    businesses.items.find(({ id }) => id === businesses.selected)?.name || t('budget_this_business');
  return [
    { scope: 'business', id: businesses.selected, name, use: ofBusiness(budgets), warnAt },
    ...team.map(({ id, name }): Budgeted => {
      const use = budgets.agents?.find((one) => one.id === id);
      return { scope: 'agent', id, name: plainAgentName(name?.split(' · ')[0] || id), use, warnAt };
    }),
  ];
}

/** The cap with which the warning threshold is saved: the platform stores the threshold only together with a cap. */
function carrierOf(budgets: Budgets, id?: string) {
  const business = ofBusiness(budgets, id);
  const carrier = business ?? budgets.agents?.[0];
  return carrier && { ...carrier, scope: carrier.scope ?? (business ? 'business' : 'agent') };
}

const warningOf = ({ warn_pct }: Budgets) => ({ percent: String(warn_pct || USUAL_WARNING) });

function thresholdForm(readAgain: () => Promise<void>) {
  const percent = wholeNumber({});
  let hasCap = false;
  const { form, kept } = panelForm({
    className: 'budget-threshold',
    fields: h('label', () => t('budget_warn_label'), percent.field),
    submit: () => t('save'),
    marks: true,
    keeps: {
      ...panelCopy('budgets_title', 'warning', businesses.selected),
      fields: { percent: percent.field },
    },
    check() {
      if (!(percent.typed() >= 10 && percent.typed() <= 99))
        return [percent.field, () => t('budget_warn_range')];
      return !hasCap && [percent.field, () => t('budget_warn_needs_one')];
    },
    async send() {
      const own = qv2OfOpenBusiness();
      const id = businesses.selected;
      // the cap is read again now, because saving an old cap would undo a change made since then
      let carrier: ReturnType<typeof carrierOf>;
      const saved = await saveOver<Values, unknown>(kept!, {
        async read() {
          const now = await own.budgets();
          carrier = carrierOf(now, id);
          return warningOf(now);
        },
        write: async () =>
          carrier && own.budgetSet(carrier.scope, carrier.id, carrier.limit ?? 0, percent.typed()),
        nameOf: () => t('budget_warn_label'),
      });
      await readAgain();
      if (saved && !carrier) throw new Error(t('budget_warn_needs_one'));
      return !!saved;
    },
  });
  return {
    form,
    show(budgets: Budgets) {
      hasCap = Boolean(carrierOf(budgets));
      kept!.mergeRecord(warningOf(budgets));
    },
  };
}
