import { expect, test } from 'vitest';
import {
  capabilityRows,
  firstPlanWith,
  formatHostingGb,
  importLimit,
  planBucket,
  planName,
  planRank,
  purchasablePlans,
  type PlanRecord,
} from './index.ts';
import { agentSteps, agentWorkOptions, defaultAnswers, reasonsFor, recommendPlan } from './finder.ts';
import { money, pricing, pricingCountdown, pricingOffer } from './pricing.ts';

const half = { type: 'percent', value: 50, duration_months: 3 };
const plan = (id: string, more: Partial<PlanRecord> = {}): PlanRecord => ({ id, ...more });

test.each<[string, Partial<PlanRecord>, boolean, (number | undefined)[]]>([
  ['no offer, monthly', { price: 49, base_price: 49 }, false, [undefined, 49, 470, 470]],
  ['no offer, yearly', { price: 49, base_price: 49 }, true, [39, 39, 470, 470]],
  [
    'half off for 3 months, monthly',
    { price: 24.5, base_price: 49, discount: half },
    false,
    [49, 25, 235, 470],
  ],
  [
    'half off for 3 months, yearly',
    { price: 24.5, base_price: 49, discount: half },
    true,
    [39, 33, 396, 470],
  ],
  [
    '$20 off without a length, monthly',
    { price: 79, base_price: 99, discount: { type: 'amount', value: 20 } },
    false,
    [99, 79, 758, 950],
  ],
  [
    '$20 off without a length, yearly',
    { price: 79, base_price: 99, discount: { type: 'amount', value: 20 } },
    true,
    [79, 63, 758, 950],
  ],
  ['the test plan, monthly', { price: 1, test_plan: true }, false, [undefined, 1, 12, 10]],
  ['the test plan, yearly', { price: 1, test_plan: true }, true, [1, 1, 12, 10]],
])('the prices of %s', (_case, record, annual, prices) => {
  const priced = plan('pro', { discount_active: !!record.discount, ...record });
  const { compareMonthly, intervalMonthly, intervalAnnual, regularAnnual } = pricing(
    { annual_discount: 0.2 },
    annual,
  );
  expect(
    [compareMonthly, intervalMonthly, intervalAnnual, regularAnnual].map((price) => price(priced)),
  ).toEqual(prices);
});

test.each([
  [
    { ...half, duration_months: 3 },
    false,
    '50% off for 3 months',
    'Then it returns to the regular monthly price',
  ],
  [half, true, 'Save $74 in your first year', 'Includes 50% off for 3 months'],
  [
    { type: 'amount', value: 7.5 },
    false,
    '$7.50 off every month',
    'Reduced pricing while this offer is active',
  ],
  [{ value: 12.5, message: 'For our birthday' }, true, '12.5% off', 'For our birthday'],
])('the offer %j reads "%s: %s"', (discount, annual, headline, subline) => {
  const offered = plan('pro', { base_price: 49, price: 24.5, discount_active: true, discount });
  const annualSavings = pricing({ annual_discount: 0.2 }, annual).annualIntroSavings(offered);
  expect(pricingOffer(offered, { lang: 'en', annual, annualSavings })).toEqual({ headline, subline });
});

test.each([
  [0, 'Ends soon'],
  [59_000, 'Ends in 0 minutes'],
  [3 * 3600_000, 'Ends in 3 hours, 0 minutes'],
  [24 * 3600_000 + 20 * 60_000, 'Ends in 1 day, 0 hours'],
])('with %i ms left an offer reads "%s"', (left, text) => {
  const end = new Date(2027, 0, 5, 12).getTime();
  const discount = { show_countdown: true, ends_at: '2027-01-05T12:00:00' }; // without a zone, this is the owner's time
  expect(pricingCountdown(plan('pro', { discount_active: true, discount }), end - left, 'en')).toBe(text);
});

test('an id tells the rank, the bucket and the name', () => {
  const ids = [
    'free',
    'elite_test_1',
    'pro',
    'elite_50',
    'elite_200',
    'elite_400',
    'elite_big',
    'PRO',
    'other',
  ];
  expect(ids.map(planRank)).toEqual([0, 0.5, 1, 4.25, 5, 6, 5, 0, 0]);
  expect(ids.map(planBucket)).toEqual(
    'free free pro elite elite elite elite pro free'.split(' '), // an unknown plan counts as free
  );
  expect(ids.map((id) => planName({ id }))).toEqual(
    'Pebble Zenith Lantern Zenith Zenith Zenith Zenith Lantern Plan'.split(' '),
  );
  expect(planName({ id: 'pro', label: 'Starter' })).toBe('Starter');
});

test('figures read as on the website', () => {
  expect([500, 1500, 2048, 10_000].map(formatHostingGb)).toEqual(['500 GB', '1.5 TB', '2.048 TB', '10 TB']);
  expect([money(29, 'USD', 'en'), money(9.5, undefined, 'en'), money(9.5, 'DOLLARS', 'en')]).toEqual([
    '$29',
    '$9.50',
    '$9.50',
  ]);
  expect(money(29, 'USD', 'ar')).toMatch(/29\sUS\$\u200e$/);
  const limits = { crawl_import_sites: 1, wordpress_import_sites: 3, wordpress_import_pages_per_site: 50 };
  expect(importLimit('crawl', plan('pro', { limits }))).toBe('Website import: 1 site');
  expect(importLimit('wordpress', plan('pro', { limits }))).toContain('3 sites, 50 pages each');
  expect(importLimit('crawl', plan('free', { limits: { crawl_import_sites: 0 } }))).toBe('Website import');
  expect(capabilityRows('agents', plan('pro')).lead).toMatchObject([{ state: 'unknown' }]);
  expect(capabilityRows('agents', plan('pro', { limits: { max_agents: null } })).lead).toMatchObject([
    { state: 'included', value: 'upgrade.calc.unlimited' },
  ]);
});

const small = plan('pro', { credits: 100, agent_credits: 1200, limits: { max_agents: 3 } });
const middle = plan('business', {
  credits: 250,
  agent_credits: 6000,
  limits: { max_agents: 10 },
  feature_ids: ['custom_domain'],
  email_allowance: { monthly_recipients: 5000 },
});
const large = plan('elite_200', {
  credits: 500,
  agent_credits: 30_000,
  limits: { max_agents: null },
  feature_ids: ['custom_domain'],
});
const plans = [plan('free', { agent_credits: 0 }), plan('elite_test_1'), small, middle, large];

test('the finder recommends the first plan that will do, and says what even the last one lacks', () => {
  const first = defaultAnswers(plans);
  expect(first).toEqual({ build: 'system', agents: 3, work: 'p15', email: 0, musts: [] });
  expect(agentWorkOptions(plans).map(({ id, label }) => [id, label])).toEqual([
    ...[3, 15, 50, 100, 500].map((step) => [step === 3 ? 'few' : `p${step}`, step]),
    ['more', 500],
  ]);
  const find = (answers: object) => {
    const found = recommendPlan(plans, { ...first, ...answers });
    return [found?.plan.id, ...(found?.short ?? [])];
  };
  expect(find({})).toEqual(['pro']);
  expect(find({ musts: ['domain'] })).toEqual(['business']);
  expect(find({ agents: agentSteps(plans).at(-1)! + 1 })).toEqual(['elite_200']);
  expect(find({ agents: 0, work: 'more' })).toEqual(['pro']);
  expect(find({ email: 5001, work: 'more' })).toEqual(['elite_200', 'agentCredits', 'email']);
  expect(find({ musts: ['support'] })).toEqual(['elite_200']);
  expect(recommendPlan([plan('elite_test_1')], first)).toBeUndefined();

  const hourly = recommendPlan(plans, { ...first, musts: ['hourly', 'domain'] });
  expect(reasonsFor(hourly?.plan, hourly?.needs).map(({ id }) => id)).toEqual([
    'build',
    'agentCredits',
    'agents',
    'must.domain',
    'taskEvery',
  ]);
});

test('plans are sold in their own order, and a feature counts from where every later plan has it', () => {
  const listed = [plan('a'), plan('b', { sort_order: 5 }), plan('c'), plan('t', { test_plan: true })];
  expect(purchasablePlans(listed).map(({ id }) => id)).toEqual(['a', 'c', 'b']);
  expect(firstPlanWith(plans, 'custom_domain')?.id).toBe('business');
  expect(firstPlanWith([...plans, plan('late')], 'custom_domain')).toBeUndefined();
});
