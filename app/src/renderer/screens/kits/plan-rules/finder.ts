// The plan finder: recommends the first plan, in the platform's order, that meets the owner's answers.
import {
  AGENT_TASK_MINUTES,
  EVERY,
  count,
  planBucket,
  purchasablePlans,
  type PlanRecord,
} from './catalogue.ts';
import type { PlanWord } from './words.ts';

const AGENT_CREDITS_PER_ACTION = 2;
const DAYS_PER_MONTH = 30;
/** The offered amounts of work for agents, in actions per day. */
const BASE_WORK_STEPS = [3, 15, 50];

/** `credits` are the build credits that each option takes per month. */
export const BUILD_OPTIONS = [
  { id: 'site', credits: 50, label: 'upgrade.calc.build.site' },
  { id: 'system', credits: 100, label: 'upgrade.calc.build.system' },
  { id: 'several', credits: 250, label: 'upgrade.calc.build.several' },
  { id: 'clients', credits: 500, label: 'upgrade.calc.build.clients' },
] as const satisfies { id: string; credits: number; label: PlanWord }[];

interface Must {
  id: string;
  label: PlanWord;
  feature?: string;
  /** The longest interval, in minutes, at which tasks may run to meet the need. */
  taskMinutes?: number;
}

export const MUST_FEATURES: Must[] = [
  { id: 'domain', label: 'upgrade.calc.must.domain', feature: 'custom_domain' },
  { id: 'badge', label: 'upgrade.calc.must.badge', feature: 'remove_branding' },
  { id: 'automations', label: 'upgrade.calc.must.automations', feature: 'automations' },
  { id: 'connections', label: 'upgrade.calc.must.connections', feature: 'integrations' },
  { id: 'versions', label: 'upgrade.calc.must.versions', feature: 'saved_versions_restore' },
  { id: 'support', label: 'upgrade.calc.must.support', feature: 'premium_support' },
  { id: 'hourly', label: 'upgrade.calc.must.hourly', taskMinutes: 60 },
];

const REASON = {
  build: 'upgrade.calc.reason.build',
  agentCredits: 'upgrade.calc.reason.agentCredits',
  agents: 'upgrade.calc.reason.agents',
  email: 'upgrade.calc.reason.email',
} as const satisfies Record<string, PlanWord>;

/**
 * `agents` and `email` are 0, one of the numbers that `agentSteps` or `emailSteps` offers, or the largest of these plus
 * 1 for "more than that".
 */
export interface FinderAnswers {
  build: string;
  agents: number;
  work: string;
  email: number;
  musts: string[];
}

interface FinderNeeds {
  buildCredits: number;
  agentCredits: number;
  agents: number;
  emailRecipients: number;
  features: string[];
  /** The longest interval, in minutes, at which the owner's tasks may run. Infinity if it doesn't matter. */
  taskMinutes: number;
}

export interface Recommendation {
  plan: PlanRecord;
  needs: FinderNeeds;
  /** What even the largest plan has too little of. */
  short: ('build' | 'agentCredits' | 'email')[];
}

interface ReasonRow {
  id: string;
  label: PlanWord;
  value?: number;
  valueKey?: PlanWord;
}

const recipientsOf = ({ email_allowance }: PlanRecord) => count(email_allowance?.monthly_recipients) ?? 0;

const ascending = (values: number[]) => [...new Set(values)].sort((one, other) => one - other);

const catalogSteps = (plans: PlanRecord[], read: (plan: PlanRecord) => unknown) =>
  ascending(purchasablePlans(plans).map((plan) => count(read(plan)) ?? 0)).filter((step) => step > 0);

export const emailSteps = (plans: PlanRecord[]) => catalogSteps(plans, recipientsOf);

export const agentSteps = (plans: PlanRecord[]) => catalogSteps(plans, ({ limits }) => limits?.max_agents);

/** The choices for how much the agents work. `label` is the number of daily actions that the option's text names. */
export function agentWorkOptions(plans: PlanRecord[]) {
  const most = Math.max(...BASE_WORK_STEPS);
  const ofPlans = purchasablePlans(plans).map(({ agent_credits }) =>
    Math.floor((count(agent_credits) ?? 0) / (DAYS_PER_MONTH * AGENT_CREDITS_PER_ACTION)),
  );
  const steps = ascending([...BASE_WORK_STEPS, ...ofPlans.filter((step) => step > most)]);
  const last = steps.at(-1) ?? most;
  return [
    ...steps.map((step) => ({ id: step === 3 ? 'few' : `p${step}`, actions: step, label: step })),
    { id: 'more', actions: last + 1, label: last },
  ];
}

export const defaultAnswers = (plans: PlanRecord[]): FinderAnswers => ({
  build: 'system',
  agents: agentSteps(plans)[0] ?? 1,
  work: 'p15',
  email: 0,
  musts: [],
});

function needsFor(answers: FinderAnswers, plans: PlanRecord[]): FinderNeeds {
  const chosen = MUST_FEATURES.filter(({ id }) => answers.musts.includes(id));
  const agents = Math.max(0, count(answers.agents) ?? 0);
  const options = agentWorkOptions(plans);
  const work = options.find(({ id }) => id === answers.work) ?? options[0]!;
  return {
    buildCredits: (BUILD_OPTIONS.find(({ id }) => id === answers.build) ?? BUILD_OPTIONS[0]).credits,
    agentCredits: agents ? work.actions * DAYS_PER_MONTH * AGENT_CREDITS_PER_ACTION : 0,
    agents,
    emailRecipients: Math.max(0, count(answers.email) ?? 0),
    features: chosen.flatMap(({ feature }) => feature ?? []),
    taskMinutes: Math.min(...chosen.map(({ taskMinutes }) => taskMinutes ?? Infinity)),
  };
}

function meets(plan: PlanRecord, needs: FinderNeeds): boolean {
  const most = plan.limits?.max_agents;
  return (
    !shortfalls(plan, needs).length &&
    (!needs.agents || most === null || (count(most) ?? -1) >= needs.agents) &&
    needs.features.every((feature) => plan.feature_ids?.includes(feature)) &&
    AGENT_TASK_MINUTES[planBucket(plan.id)] <= needs.taskMinutes
  );
}

function shortfalls(plan: PlanRecord, needs: FinderNeeds): Recommendation['short'] {
  return [
    ...((count(plan.credits) ?? 0) < needs.buildCredits ? (['build'] as const) : []),
    ...((count(plan.agent_credits) ?? 0) < needs.agentCredits ? (['agentCredits'] as const) : []),
    ...(recipientsOf(plan) < needs.emailRecipients ? (['email'] as const) : []),
  ];
}

/** The first plan that meets the needs, else the last plan and what it lacks. Undefined if no plan can be bought. */
export function recommendPlan(plans: PlanRecord[], answers: FinderAnswers): Recommendation | undefined {
  const offered = purchasablePlans(plans);
  const needs = needsFor(answers, plans);
  const fitting = offered.find((plan) => meets(plan, needs));
  if (fitting) return { plan: fitting, needs, short: [] };
  const last = offered.at(-1);
  return last && { plan: last, needs, short: shortfalls(last, needs) };
}

export function reasonsFor(plan: PlanRecord | undefined, needs: FinderNeeds | undefined): ReasonRow[] {
  if (!plan || !needs) return [];
  const rows: ReasonRow[] = [{ id: 'build', label: REASON.build, value: count(plan.credits) }];
  if (needs.agents) {
    rows.push({ id: 'agentCredits', label: REASON.agentCredits, value: count(plan.agent_credits) });
    const most = plan.limits?.max_agents;
    const value = count(most);
    if (most === null) rows.push({ id: 'agents', label: REASON.agents, valueKey: 'upgrade.calc.unlimited' });
    else if (value !== undefined) rows.push({ id: 'agents', label: REASON.agents, value });
  }
  if (needs.emailRecipients) rows.push({ id: 'email', label: REASON.email, value: recipientsOf(plan) });
  for (const { id, label, feature } of MUST_FEATURES)
    if (feature && needs.features.includes(feature) && plan.feature_ids?.includes(feature))
      rows.push({ id: `must.${id}`, label });
  if (Number.isFinite(needs.taskMinutes))
    rows.push({ id: 'taskEvery', label: 'upgrade.caps.taskEvery', valueKey: EVERY[planBucket(plan.id)] });
  return rows;
}
