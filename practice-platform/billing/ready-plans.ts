// The catalogue with every kind of plan and offer, the credit packs, and a year of invoices.
import { timeAt, timeIn } from '../server/routes.ts';

const cumulative = [
  [
    'unlimited_app_generation',
    'templates',
    'zevovozo_subdomain',
    'frontend_backend_functions',
    'crawl_import_limited',
  ],
  ['makeover', 'remove_branding', 'automations', 'integrations', 'wordpress_import_limited'],
  ['custom_domain', 'ab_testing', 'saved_versions_restore', 'github_sync', 'export_code_db'],
  ['one_click_saas', 'premium_support', 'feature_request_priority', 'mcp_agents'],
  ['early_access'],
];
const featuresUpTo = (tier: number) => cumulative.slice(0, tier + 1).flat();

interface Sizes {
  credits: number;
  agents: number | null;
  agentCredits: number;
  connections: number;
  recipients: number;
  storage: number;
  social: number;
  video: number;
}

const madeOf = (tier: number, sizes: Sizes) => ({
  credits: sizes.credits,
  agent_credits: sizes.agentCredits,
  integration_credits: sizes.connections,
  social_slots: sizes.social,
  video_bonus_usd: sizes.video,
  feature_ids: featuresUpTo(tier),
  limits: {
    max_agents: sizes.agents,
    crawl_import_sites: tier < 2 ? tier + 1 : null,
    crawl_import_pages_per_site: tier < 1 ? 10 : null,
    wordpress_import_sites: tier < 3 ? tier : null,
    wordpress_import_pages_per_site: tier < 2 ? 50 : null,
  },
  email_allowance: { monthly_recipients: sizes.recipients, monthly_bytes: sizes.recipients * 200_000 },
  hosting: { file_storage_gb: sizes.storage, monthly_bandwidth_gb: sizes.storage * 10 },
});

const elite = (size: number, price: number) => ({
  id: `elite_${size}`,
  label: 'Elite',
  elite_tier: true,
  price,
  base_price: price,
  ...madeOf(4, {
    credits: size * 10,
    agents: null,
    agentCredits: size * 150,
    connections: size * 50,
    recipients: size * 1000,
    storage: size * 5,
    social: 25,
    video: 50,
  }),
});

export const readyPlans = () => [
  {
    id: 'free',
    label: 'Free',
    price: 0,
    base_price: 0,
    ...madeOf(0, {
      credits: 15,
      agents: 1,
      agentCredits: 100,
      connections: 50,
      recipients: 200,
      storage: 1,
      social: 0,
      video: 0,
    }),
  },
  { id: 'test', label: 'Billing test', price: 1, test_plan: true, credits: 1, agent_credits: 1 },
  {
    id: 'pro',
    label: 'Pro',
    price: 24.5,
    base_price: 49,
    discount_active: true,
    discount: {
      type: 'percent',
      value: 50,
      duration_months: 3,
      show_countdown: true,
      ends_at: `${timeIn(2 * 24 + 3.5)}Z`,
    },
    ...madeOf(1, {
      credits: 100,
      agents: 3,
      agentCredits: 1200,
      connections: 500,
      recipients: 2000,
      storage: 20,
      social: 3,
      video: 0,
    }),
  },
  {
    id: 'business',
    label: 'Business',
    price: 79,
    base_price: 99,
    discount_active: true,
    discount: { type: 'amount', value: 20, message: 'For as long as you stay' },
    ...madeOf(2, {
      credits: 250,
      agents: 10,
      agentCredits: 5000,
      connections: 2000,
      recipients: 10_000,
      storage: 100,
      social: 8,
      video: 9.5,
    }),
  },
  {
    id: 'enterprise',
    label: 'Enterprise',
    price: 249,
    base_price: 249,
    ...madeOf(3, {
      credits: 1000,
      agents: 40,
      agentCredits: 18_000,
      connections: 8000,
      recipients: 50_000,
      storage: 500,
      social: 15,
      video: 25,
    }),
  },
  elite(200, 490),
  elite(400, 890),
  elite(1000, 1990),
];

export type ReadyPlan = ReturnType<typeof readyPlans>[number];

export const readyPacks = [
  { id: 'pack-500', credits: 500, price: 9.5, badge: '' },
  { id: 'pack-2000', credits: 2000, price: 34, badge: 'POPULAR' },
  { id: 'pack-5000', credits: 5000, price: 75, badge: 'Best value' },
];

/** The owner's invoices, newest first, back to the free trial. */
export function readyInvoices() {
  const monthAgo = (months: number) => {
    const now = new Date();
    return timeAt(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() - months, 13, 9));
  };
  const paid = (months: number, amount: number, description: string, status = 'Paid') => ({
    date: monthAgo(months),
    amount,
    currency: 'usd',
    status,
    description,
  });
  return [
    paid(0, 79, 'Business Plan - Monthly'),
    paid(1, 79, 'Business Plan - Monthly'),
    paid(2, 79, 'Business Plan - Monthly', 'Payment failed'),
    { ...paid(3, 39, ''), offer_source: 'post_value_offer', renewal_amount: 79 },
    paid(4, 79, 'Business Plan - Monthly', 'Plan changed'),
    paid(5, 34, '2,000 credits'),
    ...[5, 6, 7, 8, 9, 10].map((months) => paid(months, 49, 'Pro Plan - Monthly')),
    paid(11, 0, 'Free plan', 'Free'),
  ];
}
