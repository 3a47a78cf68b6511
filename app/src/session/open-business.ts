/** Lists the owner's businesses, and stores which one is open. */
import { businessChanged } from '../foundation/event-hub.ts';
import { apiBase } from '../platform/address.ts';
import { api } from '../platform/client.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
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

/** The id of the open business. Read it before an `await`, since the owner may open another one meanwhile. */
export const openBusiness = () => selection() || MAIN_BUSINESS;

/** The ids of all businesses that were listed or added so far. */
let known: Set<string> | undefined;

/** Adds a business. If no answer comes, looks for a new business of that name. */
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
  if (!loadSessionSecret()) throw new Error('sign_in_required');
  const options = { headers: wholeAccount, early };
  const answer = await api<Pick<BusinessList, 'businesses'>>('GET', ALL, undefined, options);
  known = new Set(answer.businesses?.map(({ id }) => id));
  return { ...answer, selected: selection(), chosen_by: loadConfig().owner_id ?? '' };
}

/** Opens one of the owner's businesses, or throws. Running requests keep the business in which they began. */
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

/** The chosen business; empty if there is none. */
const selection = () => loadConfig().business_selections?.[placeOfChoice()] ?? '';

/** The key of the stored choice, which depends on owner and platform. Empty if nobody is signed in. */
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
