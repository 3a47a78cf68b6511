// The owner's systems (apps built on the platform) as the dashboard lists them, and how they are filtered and sorted.
import { asNumber, asRecord, asText, listIn, texts } from '../host/index.ts';

export interface DashboardSystem {
  id: string;
  name: string;
  tagline: string;
  description: string;
  published: boolean;
  published_url: string;
  access_role: string;
  visitors_24h: number;
  visitors_7d: number;
  visitors_30d: number;
  online_now: number;
  /** How many people can use the system, and how many are invited but haven't joined yet. */
  shared_with: number;
  shared_pending: number;
}

export interface Dashboard {
  systems: DashboardSystem[];
  /** Totals of the whole account. A total that the platform's answer lacks is computed from `systems`. */
  summary: { total_systems: number; published_systems: number; visitors_30d: number; online_now: number };
}

export const TAB_STATES = ['all', 'published', 'draft'] as const;
export type TabState = (typeof TAB_STATES)[number];

export const DEFAULT_FILTERS = {
  accessRole: 'all',
  onlineState: 'all',
  min24h: '',
  max24h: '',
  min7d: '',
  max7d: '',
  min30d: '',
  max30d: '',
  minOnline: '',
  maxOnline: '',
};
export type Filters = typeof DEFAULT_FILTERS;

export const RANGES = [
  { suffix: '24h', field: 'visitors_24h', word: 'systemsDashboard.h24' },
  { suffix: '7d', field: 'visitors_7d', word: 'systemsDashboard.d7' },
  { suffix: '30d', field: 'visitors_30d', word: 'systemsDashboard.d30' },
  { suffix: 'Online', field: 'online_now', word: 'systemsDashboard.onlineNow' },
] as const;

export const SORTS = {
  name: 'name',
  published: 'status',
  shared_with: 'systemsDashboard.colSharing',
  visitors_24h: 'systemsDashboard.h24',
  visitors_7d: 'systemsDashboard.d7',
  visitors_30d: 'systemsDashboard.d30',
  online_now: 'systemsDashboard.online',
  published_url: 'systemsDashboard.colUrl',
} as const;
export type SortKey = keyof typeof SORTS;

export function readDashboard(answer: unknown): Dashboard {
  const systems = listIn(answer, 'systems').map(asRecord).map(readSystem);
  const summary = asRecord(asRecord(answer).summary);
  const told = (name: string, counted: number) =>
    summary[name] === undefined || summary[name] === null ? counted : asNumber(summary[name]);
  const sum = (field: 'visitors_30d' | 'online_now') =>
    systems.reduce((total, system) => total + system[field], 0);
  return {
    systems,
    summary: {
      total_systems: told('total_systems', systems.length),
      published_systems: told('published_systems', systems.filter(({ published }) => published).length),
      visitors_30d: told('visitors_30d', sum('visitors_30d')),
      online_now: told('online_now', sum('online_now')),
    },
  };
}

const readSystem = (system: Record<string, unknown>): DashboardSystem => ({
  ...texts(system, 'id', 'name', 'tagline', 'description', 'published_url'),
  published: system.published === true,
  access_role: asText(system.access_role) || 'owner',
  visitors_24h: asNumber(system.visitors_24h),
  visitors_7d: asNumber(system.visitors_7d),
  visitors_30d: asNumber(system.visitors_30d),
  online_now: asNumber(system.online_now),
  shared_with: asNumber(system.shared_with),
  shared_pending: asNumber(system.shared_pending),
});

export const nameOf = ({ name, id }: Pick<DashboardSystem, 'name' | 'id'>) => name || id;

interface Narrowing {
  search: string;
  filters: Filters;
}

export const isNarrowed = ({ search, filters }: Narrowing) =>
  !!search.trim() ||
  Object.entries(DEFAULT_FILTERS).some(([name, usual]) => filters[name as keyof Filters] !== usual);

/** The searched text of each system, built once. Line breaks keep a search from matching across two fields. */
const searchTexts = new WeakMap<DashboardSystem, string>();

function searchText(system: DashboardSystem): string {
  const { name, id, description, tagline, published_url } = system;
  const text =
    searchTexts.get(system) ?? [name, id, description, tagline, published_url].join('\n').toLowerCase();
  searchTexts.set(system, text);
  return text;
}

export function matches(system: DashboardSystem, state: TabState, { search, filters }: Narrowing): boolean {
  const { published, access_role, online_now } = system;
  return (
    searchText(system).includes(search.trim().toLowerCase()) &&
    (state === 'all' || published === (state === 'published')) &&
    ['all', access_role].includes(filters.accessRole) &&
    (filters.onlineState === 'all' || online_now > 0 === (filters.onlineState === 'online')) &&
    RANGES.every(({ suffix, field }) =>
      inRange(system[field], filters[`min${suffix}`], filters[`max${suffix}`]),
    )
  );
}

/** Whether a value is in a range, including both ends. A bound that isn't a number is ignored. */
function inRange(value: number, lower: string, upper: string) {
  const bound = (text: string, none: number) =>
    text.trim() && Number.isFinite(Number(text)) ? Number(text) : none;
  return value >= bound(lower, -Infinity) && value <= bound(upper, Infinity);
}

export interface Sort {
  /** What the list is sorted by. Empty for the platform's order. */
  key: SortKey | '';
  isDescending: boolean;
}

/** Equal systems keep the platform's order, also in a descending list. */
export function sorted(
  systems: DashboardSystem[],
  { key, isDescending }: Sort,
  lang: string,
): DashboardSystem[] {
  if (!key) return systems;
  const { compare } = new Intl.Collator(lang);
  const byText = (one: DashboardSystem, other: DashboardSystem) =>
    key === 'name' ? compare(nameOf(one), nameOf(other)) : compare(one.published_url, other.published_url);
  const byNumber = (one: DashboardSystem, other: DashboardSystem) => Number(one[key]) - Number(other[key]);
  const order = key === 'name' || key === 'published_url' ? byText : byNumber;
  return systems.toSorted((one, other) => order(one, other) * (isDescending ? -1 : 1));
}
