// The rows in which plans are compared, group by group.
import { dollars, formatNumber, inUnit } from '../../../words/figures.ts';
import { EVERY, count, planBucket, type Figure, type PlanRecord } from './catalogue.ts';
import { t, type PlanWord } from './words.ts';

const FREE_IMAGES_A_MONTH = 15;
const AVATAR_TRIAL_MINUTES = 3;
const AVATAR_FROM_USD = 19;
const SOCIAL_SLOT_USD = 6;

/** The groups in the order in which they are shown. */
const GROUP_TITLE = {
  apps: 'upgrade.clarity.group.apps',
  agents: 'upgrade.clarity.group.agents',
  marketing: 'upgrade.clarity.group.marketing',
  email: 'upgrade.products.email',
  whatsapp: 'upgrade.products.whatsapp',
  documents: 'upgrade.clarity.documents',
  brain: 'upgrade.clarity.brain',
  hosting: 'upgrade.clarity.group.hosting',
  support: 'upgrade.clarity.group.support',
} as const satisfies Record<string, PlanWord>;

type Group = keyof typeof GROUP_TITLE;

interface FeatureRow {
  group: Group;
  /** The row counts as included in a plan that has any one of these features. */
  features: string[];
  label(plan: PlanRecord): string;
}

const feature = (group: Group, label: PlanWord, id: string): FeatureRow => ({
  group,
  features: [id],
  label: () => t(label),
});

const FEATURE_ROWS: FeatureRow[] = [
  feature('apps', 'dom.upgrade.016', 'unlimited_app_generation'),
  {
    group: 'apps',
    features: ['wordpress_import_limited', 'wordpress_import_three_sites', 'wordpress_import_unlimited'],
    label: (plan) => importLimit('wordpress', plan),
  },
  {
    group: 'apps',
    features: ['crawl_import_limited', 'crawl_import_one_site_unlimited_pages', 'crawl_import_unlimited'],
    label: (plan) => importLimit('crawl', plan),
  },
  feature('apps', 'dom.upgrade.023', 'one_click_saas'),
  feature('apps', 'dom.upgrade.024', 'makeover'),
  feature('apps', 'dom.upgrade.025', 'frontend_backend_functions'),
  feature('apps', 'dom.upgrade.026', 'export_code_db'),
  feature('hosting', 'dom.upgrade.027', 'zevovozo_subdomain'),
  feature('marketing', 'dom.upgrade.028', 'ab_testing'),
  feature('apps', 'dom.upgrade.030', 'templates'),
  feature('agents', 'upgrade.caps.label.automations', 'automations'),
  feature('apps', 'upgrade.caps.label.remove_branding', 'remove_branding'),
  feature('hosting', 'dom.upgrade.033', 'custom_domain'),
  feature('apps', 'upgrade.caps.label.saved_versions_restore', 'saved_versions_restore'),
  feature('apps', 'dom.upgrade.035', 'github_sync'),
  feature('agents', 'upgrade.caps.label.integrations', 'integrations'),
  feature('support', 'dom.upgrade.037', 'premium_support'),
  feature('support', 'dom.upgrade.038', 'feature_request_priority'),
  feature('support', 'dom.upgrade.039', 'early_access'),
  feature('agents', 'upgrade.caps.label.mcp_agents', 'mcp_agents'),
];

interface GrantRow {
  group: Group;
  label: PlanWord;
  amount(plan: PlanRecord): Figure;
  format(amount: number): string;
}

/** The space for hosting in GB, or in TB from 1,000 GB on. */
export const formatHostingGb = (gigabytes: number) =>
  gigabytes < 1000 ? inUnit(formatNumber(gigabytes), 'GB') : inUnit(formatNumber(gigabytes / 1000), 'TB');

const GRANT_ROWS: GrantRow[] = [
  {
    group: 'hosting',
    label: 'hosting.files',
    amount: ({ hosting }) => hosting?.file_storage_gb,
    format: formatHostingGb,
  },
  {
    group: 'hosting',
    label: 'hosting.bandwidth',
    amount: ({ hosting }) => hosting?.monthly_bandwidth_gb,
    format: formatHostingGb,
  },
  {
    group: 'agents',
    label: 'dom.upgrade.059',
    amount: ({ agent_credits }) => agent_credits,
    format: formatNumber,
  },
  {
    group: 'marketing',
    label: 'dom.upgrade.060',
    amount: ({ social_slots }) => social_slots,
    format: String,
  },
  {
    group: 'marketing',
    label: 'upgrade.caps.label.video_bonus_grant',
    amount: ({ video_bonus_usd }) => video_bonus_usd,
    format: (amount) => dollars(amount),
  },
];

/** Every group with its rows from `FEATURE_ROWS` and `GRANT_ROWS`. */
export const groupRows = () =>
  (Object.keys(GROUP_TITLE) as Group[]).map((group) => ({
    group,
    title: GROUP_TITLE[group],
    grants: GRANT_ROWS.filter((row) => row.group === group),
    features: FEATURE_ROWS.filter((row) => row.group === group),
  }));

export interface ProductRow {
  label: PlanWord;
  isIncluded: boolean;
  /** A text that is shown instead of "included" or "not included". */
  status?: PlanWord;
  /** The amount, for a row that has one. `value` is undefined if the platform doesn't tell the amount. */
  amount?: { value: number | undefined; isBytes: boolean };
}

/** What a plan includes of the products beside the apps, such as email. */
export function productRows(group: Group, { email_allowance }: PlanRecord): ProductRow[] {
  const counted = (label: PlanWord, figure: Figure, isBytes: boolean): ProductRow => {
    const value = count(figure);
    return { label, isIncluded: (value ?? 0) > 0, amount: { value, isBytes } };
  };
  switch (group) {
    case 'email':
      return [
        counted('upgrade.products.recipients', email_allowance?.monthly_recipients, false),
        counted('upgrade.products.volume', email_allowance?.monthly_bytes, true),
      ];
    case 'whatsapp':
      return [
        { label: 'upgrade.clarity.tools.whatsapp', isIncluded: true },
        {
          label: 'upgrade.clarity.tools.whatsappCharges',
          isIncluded: false,
          status: 'upgrade.clarity.extra',
        },
      ];
    case 'documents':
      return [{ label: 'upgrade.clarity.tools.documents', isIncluded: true }];
    case 'brain':
      return [{ label: 'upgrade.clarity.tools.brain', isIncluded: true }];
    default:
      return [];
  }
}

export interface CapabilityRow {
  label: PlanWord;
  /** "paid" means available at an extra charge. */
  state: 'included' | 'paid' | 'unknown';
  value?: PlanWord;
  status?: PlanWord;
  params?: Record<string, string | number>;
}

/**
 * The features that every plan offers, with the limits and prices that apply in `plan`. `lead` is shown before the
 * other rows of the group, `tail` after them.
 */
export function capabilityRows(
  group: Group,
  plan: PlanRecord,
): { lead: CapabilityRow[]; tail: CapabilityRow[] } {
  const bucket = planBucket(plan.id);
  const isPaid = bucket !== 'free';
  const included = (label: PlanWord): CapabilityRow => ({ label, state: 'included' });
  switch (group) {
    case 'apps':
      return {
        lead: [],
        tail: [
          included('upgrade.caps.versionsSave'),
          included('upgrade.caps.languages'),
          included('upgrade.caps.payments'),
        ],
      };
    case 'agents':
      return {
        lead: [teamsRow(plan)],
        tail: [
          { ...included('upgrade.caps.taskEvery'), value: EVERY[bucket] },
          included('upgrade.caps.agentConnections'),
          { label: 'upgrade.caps.phone', state: 'paid', status: 'upgrade.caps.perCall' },
          isPaid
            ? {
                label: 'upgrade.caps.avatar',
                state: 'paid',
                status: 'upgrade.caps.avatarPacks',
                params: { price: dollars(AVATAR_FROM_USD) },
              }
            : {
                label: 'upgrade.caps.avatar',
                state: 'paid',
                status: 'upgrade.caps.avatarTrial',
                params: { n: AVATAR_TRIAL_MINUTES },
              },
        ],
      };
    case 'marketing':
      return {
        lead: [],
        tail: [
          isPaid
            ? { ...included('upgrade.caps.graphics'), status: 'upgrade.caps.creditPerImage' }
            : {
                ...included('upgrade.caps.graphics'),
                status: 'upgrade.caps.freeImages',
                params: { n: FREE_IMAGES_A_MONTH },
              },
          { label: 'upgrade.caps.videos', state: 'paid', status: 'upgrade.caps.videoBalance' },
          {
            label: 'upgrade.caps.socialExtra',
            state: 'paid',
            status: 'upgrade.caps.socialPrice',
            params: { price: dollars(SOCIAL_SLOT_USD) },
          },
        ],
      };
    default:
      return { lead: [], tail: [] };
  }
}

function teamsRow({ limits }: PlanRecord): CapabilityRow {
  const label = 'upgrade.caps.teams';
  if (limits?.max_agents === null) return { label, state: 'included', value: 'upgrade.calc.unlimited' };
  const n = count(limits?.max_agents);
  if (n === undefined) return { label, state: 'unknown' };
  return { label, state: 'included', value: 'upgrade.calc.upTo', params: { n } };
}

/** Says how many of the owner's existing websites a plan can import, and how many pages of each. */
export function importLimit(kind: 'wordpress' | 'crawl', { limits }: PlanRecord): string {
  const isWordpress = kind === 'wordpress';
  const label = t(isWordpress ? 'upgrade.pricing.wordpressImport' : 'upgrade.pricing.scanImport');
  const sites = isWordpress ? limits?.wordpress_import_sites : limits?.crawl_import_sites;
  const pages = isWordpress ? limits?.wordpress_import_pages_per_site : limits?.crawl_import_pages_per_site;
  if (sites === null || sites === undefined) return t('upgrade.pricing.importUnlimited', { label });
  if (sites === 0) return label; // the row says elsewhere that the plan includes none
  const isOne = sites === 1;
  if (pages === null || pages === undefined)
    return t(isOne ? 'plan_import_site_one' : 'upgrade.pricing.importSites', { label, sites });
  return t(isOne ? 'plan_import_pages_one' : 'upgrade.pricing.importPages', { label, sites, pages });
}
