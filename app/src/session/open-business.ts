/** Which of the owner's businesses is open here, and what its overview shows. */
import { businessChanged } from '../foundation/event-hub.ts';
import { apiBase } from '../platform/address.ts';
import { api } from '../platform/client.ts';
import { loadConfig, saveConfig } from '../settings/settings-record.ts';
import type { Method } from '../shared/records/screen.ts';
import {
  MAIN_BUSINESS,
  type Business,
  type BusinessList,
  type BusinessOverview,
} from '../shared/records/basics.ts';

const ALL = '/api/agents/businesses';
const wholeAccount = { 'X-Business-Id': '' };

/** A call about the whole account, whichever business is open. */
export function accountApi<Answer = unknown>(
  method: Method,
  path: string,
  body?: unknown,
  timeoutMs?: number,
): Promise<Answer> {
  return api<Answer>(method, path, body, { headers: wholeAccount, timeoutMs });
}

/** Its id. Whoever goes on after a wait asks before it. */
export const openBusiness = () => selection() || MAIN_BUSINESS;

/** The ids of the last list, and what was added since. */
let known: Set<string> | undefined;

/** When no answer comes, one of that name that nobody has seen before is the one that was made. */
export async function addBusiness(name: string): Promise<Business> {
  const before = known && new Set(known);
  async function lookUp() {
    if (!before) throw new Error('the list was never read');
    return (await listBusinesses()).businesses?.find((one) => one.name === name && !before.has(one.id));
  }
  const made = await api<Business>('POST', ALL, { name }, { headers: wholeAccount, lookUp });
  known?.add(made.id);
  return made;
}

export async function listBusinesses({ early = false } = {}): Promise<BusinessList> {
  const options = { headers: wholeAccount, early };
  const answer = await api<Omit<BusinessList, 'selected'>>('GET', ALL, undefined, options);
  known = new Set(answer.businesses?.map(({ id }) => id));
  return { ...answer, selected: selection() };
}

/** From its answer on, every call belongs to this business; those under way stay in theirs. */
export async function selectBusiness(id: string): Promise<{ id: string }> {
  const place = placeOfChoice();
  const { businesses } = place ? await listBusinesses() : {};
  if (!place || place !== placeOfChoice() || !businesses?.some((business) => business.id === id)) {
    throw new Error('business_not_found');
  }
  saveConfig({ business_selections: { ...loadConfig().business_selections, [place]: id } });
  businessChanged.tell(id);
  return { id };
}

/** Empty when none was chosen or nobody is signed in. */
const selection = () => loadConfig().business_selections?.[placeOfChoice()] ?? '';

/** Each owner and each platform has its own; empty while nobody is signed in. */
function placeOfChoice(): string {
  const { owner_id } = loadConfig();
  return owner_id ? `${apiBase()}:${owner_id}` : '';
}

export async function readBusinessOverview(): Promise<BusinessOverview> {
  const read = (path: string) => api('GET', path, undefined, { timeoutMs: 18_000 }).catch(() => null);
  const [roster, operations] = await Promise.all([
    read('/api/agents?include_archived=false'),
    read('/api/agents/operations?limit=200'),
  ]);
  return { roster, operations };
}
