// The platform's catalogue of plans, and the name, rank and shortest task interval of each plan.
import { asList, asRecord, asText } from '../../host/index.ts';
import type { PlanWord } from './words.ts';

/** A figure of a plan. Null where the platform sets no limit, undefined where it sends no figure. */
export type Figure = number | null | undefined;

interface PlanDiscount {
  /** "amount" takes US dollars off the price, any other type a percentage. */
  type?: string;
  value?: Figure;
  /** For how many months the lower price applies. Without a number, no length is fixed. */
  duration_months?: Figure;
  show_countdown?: boolean;
  ends_at?: string;
  /** The message to the owner, in English. */
  message?: string;
  /** The message to the owner, by language. */
  messages?: Record<string, string>;
}

export interface PlanRecord {
  id: string;
  label?: string;
  sort_order?: Figure;
  /** The price per month, in US dollars. */
  price?: Figure;
  /** The price per month without an offer, in US dollars. */
  base_price?: Figure;
  test_plan?: boolean;
  elite_tier?: boolean;
  credits?: Figure;
  agent_credits?: Figure;
  integration_credits?: Figure;
  social_slots?: Figure;
  video_bonus_usd?: Figure;
  feature_ids?: string[];
  limits?: {
    max_agents?: Figure;
    wordpress_import_sites?: Figure;
    wordpress_import_pages_per_site?: Figure;
    crawl_import_sites?: Figure;
    crawl_import_pages_per_site?: Figure;
  };
  email_allowance?: { monthly_recipients?: Figure; monthly_bytes?: Figure };
  hosting?: { file_storage_gb?: Figure; monthly_bandwidth_gb?: Figure };
  discount_active?: boolean;
  discount?: PlanDiscount;
}

export interface PlanCatalogue {
  plans: PlanRecord[];
  current_plan: string;
  /** The discount for a yearly payment as a fraction, such as 0.2. */
  annual_discount: number;
}

type Bucket = 'free' | 'pro' | 'business' | 'enterprise' | 'elite';

/** Reads a number. Returns undefined for a value that is absent, empty or no finite number. */
export function count(value: unknown): number | undefined {
  if (value === null || value === undefined || value === '') return undefined;
  const number = Number(value);
  return Number.isFinite(number) ? number : undefined;
}

export function readCatalogue(answer: unknown): PlanCatalogue {
  const { plans, current_plan, annual_discount } = asRecord(answer);
  return {
    plans: asList(plans)
      .map(asRecord)
      .filter(({ id }) => id)
      .map(readPlan),
    current_plan: asText(current_plan) || 'free',
    annual_discount: count(annual_discount) ?? 0.2,
  };
}

/** Reads a plan. Checks only lists and nested records; `count` checks figures where they are used. */
function readPlan(plan: Record<string, unknown>): PlanRecord {
  const part = (value: unknown) => (value && typeof value === 'object' ? asRecord(value) : undefined);
  return {
    ...(plan as Partial<PlanRecord>),
    id: asText(plan.id),
    label: asText(plan.label),
    feature_ids: asList(plan.feature_ids).map(asText),
    limits: part(plan.limits),
    email_allowance: part(plan.email_allowance),
    hosting: part(plan.hosting),
    discount: part(plan.discount),
  };
}

const PLAN_NAMES: Record<Bucket, string> = {
  free: 'Pebble',
  pro: 'Lantern',
  business: 'Zaruza',
  enterprise: 'Summit',
  elite: 'Zenith',
};

/** The shortest interval at which an agent's task can run. */
export const AGENT_TASK_MINUTES: Record<Bucket, number> = {
  free: 1440,
  pro: 240,
  business: 120,
  enterprise: 60,
  elite: 30,
};

export const EVERY: Record<Bucket, PlanWord> = {
  free: 'upgrade.caps.every.free',
  pro: 'upgrade.caps.every.pro',
  business: 'upgrade.caps.every.business',
  enterprise: 'upgrade.caps.every.enterprise',
  elite: 'upgrade.caps.every.elite',
};

const RANKS = new Map([
  ['free', 0],
  ['pro', 1],
  ['business', 2],
  ['enterprise', 3],
]);

const isEliteTest = (id: string) => id.startsWith('elite_test_');

export function planBucket(id: string | undefined): Bucket {
  const plan = (id ?? '').toLowerCase();
  if (plan.startsWith('elite_')) return isEliteTest(plan) ? 'free' : 'elite';
  return RANKS.has(plan) ? (plan as Bucket) : 'free';
}

/** The rank of a plan. A change to a plan with a higher rank is an upgrade. */
export function planRank(id = ''): number {
  if (isEliteTest(id)) return 0.5;
  if (!id.startsWith('elite_')) return RANKS.get(id) ?? 0;
  return 4 + (parseInt(id.slice('elite_'.length), 10) || 200) / 200;
}

export function planName({ id, label }: Pick<PlanRecord, 'id' | 'label'>): string {
  if (label) return label;
  const plan = id.toLowerCase();
  if (plan.startsWith('elite_')) return PLAN_NAMES.elite;
  return RANKS.has(plan) ? PLAN_NAMES[plan as Bucket] : 'Plan';
}

/** The plans that can be bought, in the platform's order. */
export function purchasablePlans(plans: PlanRecord[]): PlanRecord[] {
  return plans
    .map((plan, at) => ({ plan, at: count(plan?.sort_order) ?? at }))
    .filter(({ plan }) => plan && !plan.test_plan && !isEliteTest(plan.id))
    .sort((one, other) => one.at - other.at)
    .map(({ plan }) => plan);
}

/** The first plan with the feature. Undefined if no plan has it, or if a plan after that one lacks it. */
export function firstPlanWith(plans: PlanRecord[], featureId: string): PlanRecord | undefined {
  const real = plans.filter(({ test_plan }) => !test_plan);
  const has = (plan: PlanRecord) => !!plan.feature_ids?.includes(featureId);
  const first = real.findIndex(has);
  return first >= 0 && real.slice(first).every(has) ? real[first] : undefined;
}
