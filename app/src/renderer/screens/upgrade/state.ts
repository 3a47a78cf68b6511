// What the tabs of this screen share for as long as it is open.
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
  /** The comparison is open, on all cards alike. */
  details: boolean;
  /** The plan that the finder recommends, once an answer was changed. */
  fit: string;
  answers?: FinderAnswers;
  admin: boolean;
  /** A payment page was opened from here. */
  away: boolean;
  say(text: unknown, kind?: '' | 'ok' | 'error', withBilling?: boolean): void;
  /** Every way to another plan goes through it. */
  choose(plan: PlanRecord): Promise<void>;
}

export const currentPlan = ({ data }: Upgrade) => data?.current_plan ?? 'free';

export const isUpgrade = (up: Upgrade, id: string) => planRank(id) > planRank(currentPlan(up));

export const pricesOf = ({ data, annual }: Upgrade) => pricing(data ?? { annual_discount: 0.2 }, annual);
