// The credits that agents use, and the monthly caps on them.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';

const credits = lateWithWords(() => import('./credits-panel.ts'));
const budgets = lateWithWords(() => import('./budgets-panel.ts'));

export function startSpending({ accountPlanName }: { accountPlanName: (plan: string) => string }) {
  offerPanel('btn-credits', () => credits.open((it) => it.openCredits(accountPlanName)));
  offerPanel('btn-budgets', () => budgets.open((it) => it.openBudgets()));
}
