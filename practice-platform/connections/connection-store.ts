// The owners' connected accounts, and who may use each. All areas of the practice platform that need them share this
// list.
import { randomUUID } from 'node:crypto';
import type { Accounts } from '../accounts/accounts.ts';
import { Refusal, type Call } from '../server/routes.ts';

interface Instance {
  id: string;
  provider: string;
  label: string;
  status: string;
  scope?: Record<string, unknown>;
}

/** How a mailbox was connected. */
interface Mailbox {
  email: string;
  via?: 'google';
  provider_preset?: string;
  host?: string;
  port?: number;
}

interface Saved {
  owner: string;
  instance: Instance;
  agentIds: string[];
  appIds: string[];
  mailbox?: Mailbox;
}

/** The status of a provider that can be connected only once, for the whole account. */
type ProviderState = Record<string, unknown> & { connected: boolean };

/** What this kind of connection is called in paths: the `{family}` of `DELETE /api/connections/{family}/{id}`. */
function familyOf({ provider }: Instance) {
  if (provider === 'imap' || provider === 'gmail_composio') return 'imap';
  return provider.startsWith('composio:') ? 'apps' : 'instances';
}

const ready = (
  id: string,
  provider: string,
  label: string,
  more: Partial<Instance & Omit<Saved, 'instance'>> = {},
): Saved => {
  const { status = 'active', scope, agentIds = ['agent-maya'], appIds = [], mailbox } = more;
  const instance = { id, provider, label, status, ...(scope && { scope }) };
  return { owner: 'owner-dana', instance, agentIds, appIds, mailbox };
};

const atStart = (): Saved[] => [
  ready('connection-calendar', 'calendar', 'Bakery calendar'),
  ready('connection-orders', 'imap', 'orders@practice.example', {
    mailbox: { email: 'orders@practice.example', provider_preset: 'fastmail' },
  }),
  ready('connection-notes', 'composio:notes', 'Recipes'),
  ready('connection-invoices', 'invoices', 'Invoices', { status: 'expired' }),
  ready('connection-dana', 'gmail_composio', 'dana.levi@practice.example', {
    agentIds: ['agent-maya', 'agent-ben'],
    mailbox: { email: 'dana.levi@practice.example', via: 'google' },
  }),
  ready('connection-photos', 'google_drive', 'Photos for the website', {
    agentIds: ['agent-omar'],
    appIds: ['app-orders'],
    scope: { all_drive: false, folders: [{ id: 'folder-photos', name: 'Photos' }] },
  }),
];

const providersAtStart = (isBakery: boolean): Record<string, ProviderState> => ({
  drive: { connected: false },
  google_drive: {
    connected: isBakery,
    lane: 'native',
    ...(isBakery && { display_name: 'Dana Levi', email: 'dana.levi@practice.example' }),
  },
  facebook: { connected: false, oauth_available: true },
});

export function openConnectionStore({ accountOf }: Accounts) {
  let all = atStart();
  const providers = new Map<string, Record<string, ProviderState>>();

  /** The stored state of the owner's services, not a copy: changes to it are kept. */
  function providersOf(owner: string) {
    const known = providers.get(owner) ?? providersAtStart(owner === 'owner-dana');
    providers.set(owner, known);
    return known;
  }

  function savedOf(call: Call, provider?: string | null) {
    const { id } = accountOf(call);
    return all.filter(({ owner, instance }) => owner === id && (!provider || instance.provider === provider));
  }

  function savedWith(call: Call, id: unknown, families = ['imap', 'apps', 'instances']) {
    const found = savedOf(call).find(({ instance }) => instance.id === id);
    if (!found || !families.includes(familyOf(found.instance)))
      throw new Refusal(404, 'connection instance not found');
    return found;
  }

  function save(owner: string, provider: string, label: string, more: Partial<Saved> = {}) {
    const instance: Instance = { id: randomUUID(), provider, label, status: 'active' };
    all.push({ owner, instance, agentIds: [], appIds: [], ...more });
    return instance;
  }

  function remove(gone: Saved[]) {
    all = all.filter((one) => !gone.includes(one));
  }

  return { all: () => all, providersOf, savedOf, savedWith, save, remove };
}
