// The state that the tabs of this screen share.
import type { ScreenContext } from '../host/index.ts';
import {
  planRank,
  pricing,
  type FinderAnswers,
  type PlanCatalogue,
  type PlanRecord,
} from '../kits/plan-rules/index.ts';

export interface Upgrade {
  ctx: ScreenContext;
  data?: PlanCatalogue;
  annual: boolean;
  /** The tier that the elite card shows. */
  elite: string;
  /** Whether the plans' cards show their features. All cards open and close together. */
  details: boolean;
  /** The id of the plan that the finder recommends. Empty until the owner has changed an answer. */
  fit: string;
  answers?: FinderAnswers;
  admin: boolean;
  /** Whether a payment page was opened. Everything is then read again when the owner returns. */
  away: boolean;
  say(text: unknown, kind?: '' | 'ok' | 'error', withBilling?: boolean): void;
  /** Asks the owner to confirm, and switches to the plan, on the payment page if something has to be paid. */
  choose(plan: PlanRecord): Promise<void>;
}

export const currentPlan = ({ data }: Upgrade) => data?.current_plan ?? 'free';

export const isUpgrade = (up: Upgrade, id: string) => planRank(id) > planRank(currentPlan(up));

export const pricesOf = ({ data, annual }: Upgrade) => pricing(data ?? { annual_discount: 0.2 }, annual);
