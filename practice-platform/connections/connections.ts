// The owners' outside accounts: what can be connected, what is, and which agents may use it.
import { randomUUID } from 'node:crypto';
import { practiceAccounts, type Accounts } from '../accounts/accounts.ts';
import type { Errands } from '../errands/errands.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import { connectors, managedApp, readyApps } from './services.ts';

interface Instance {
  id: string;
  provider: string;
  label: string;
  status: string;
}

interface Saved {
  owner: string;
  instance: Instance;
  agentIds: string[];
}

/** Connected for the whole account: it has a flag and no instances. */
const wholeAccountProvider = 'drive';

const atStart = (): Saved[] =>
  [
    { id: 'connection-calendar', provider: 'calendar', label: 'Bakery calendar', status: 'active' },
    { id: 'connection-orders', provider: 'imap', label: 'orders@practice.example', status: 'active' },
    { id: 'connection-notes', provider: 'composio:notes', label: 'Recipes', status: 'active' },
    { id: 'connection-invoices', provider: 'invoices', label: 'Invoices', status: 'expired' },
  ].map((instance) => ({ owner: 'owner-dana', instance, agentIds: ['agent-maya'] }));

/** Each kind of connection is reached under its own routes only. */
function familyOf({ provider }: Instance) {
  if (provider === 'imap' || provider === 'gmail_composio') return 'imap';
  return provider.startsWith('composio:') ? 'apps' : 'instances';
}

/** A token or an address with this word in it is refused. */
const isWrong = (given: unknown) => /wrong/i.test(asText(given));

export type Connections = ReturnType<typeof openConnections>;

export function openConnections({ accountOf }: Accounts, errands: Errands) {
  const apps = readyApps();
  let saved = atStart();
  const finishing = new Map<string, { ms: number; label: string }>();
  const ownersWithFlag = new Set<string>();

  function savedOf(call: Call) {
    const { id } = accountOf(call);
    return saved.filter(({ owner }) => owner === id);
  }

  const instancesOf = (call: Call, provider?: string | null) =>
    savedOf(call)
      .map(({ instance }) => instance)
      .filter((instance) => !provider || instance.provider === provider);

  function savedWith(call: Call, id: unknown, families = ['imap', 'apps', 'instances']) {
    const found = savedOf(call).find(({ instance }) => instance.id === id);
    if (!found || !families.includes(familyOf(found.instance)))
      throw new Refusal(404, 'Connection not found');
    return found;
  }

  function save(owner: string, provider: string, label: string) {
    const instance = { id: randomUUID(), provider, label, status: 'active' };
    saved.push({ owner, instance, agentIds: [] });
    return instance;
  }

  function beginSignIn(call: Call, provider: string) {
    const { id: owner } = accountOf(call);
    const end = finishing.get(provider);
    return errands.begin({
      place: 'sign-in',
      what: provider,
      finish: (label) => void connect(owner, provider, label || end?.label),
      endsAfter: end?.ms,
    });
  }

  /** Answers the new instance's id, which is empty for a provider of the whole account. */
  function connect(owner: string, provider: string, label = 'New account') {
    if (provider !== wholeAccountProvider) return save(owner, provider, label).id;
    ownersWithFlag.add(owner);
    return '';
  }

  /** As when the owner who began it last has finished a sign-in in the browser; without one, the first practice owner. */
  function addAccount(provider: string, label?: string): string {
    const before = saved.length;
    if (errands.finish('sign-in', provider, label)) return saved[before]?.instance.id ?? '';
    return connect(practiceAccounts[0]!.id, provider, label);
  }

  const grantRoutes = (path: string, families: string[]): Routes => ({
    [`GET ${path}`]: (call) => ({ body: { agent_ids: savedWith(call, call.ids.id, families).agentIds } }),
    [`PUT ${path}`]: (call) => {
      const { agent_ids } = call.body;
      if (!Array.isArray(agent_ids)) throw new Refusal(422, 'agent_ids has to be a list');
      savedWith(call, call.ids.id, families).agentIds = agent_ids.map(String);
      return { body: { agent_ids } };
    },
  });

  const routes: Routes = {
    'GET /api/connections/connectors': (call) => ({
      body: { connectors: connectors.map((row) => ({ ...row, instances: instancesOf(call, row.provider) })) },
    }),
    'GET /api/connections/imap/presets': (call) => {
      accountOf(call);
      return { body: { gmail_quick_connect: true } };
    },
    'GET /api/connections/apps': (call) => ({
      body: {
        enabled: true,
        items: apps.map((app) => ({ ...app, instances: instancesOf(call, `composio:${app.slug}`) })),
      },
    }),
    'GET /api/connections/instances': (call) => ({
      body: {
        instances: instancesOf(call, call.query.get('provider')),
        providers: { [wholeAccountProvider]: { connected: ownersWithFlag.has(accountOf(call).id) } },
      },
    }),

    'GET /api/connections/oauth/{provider}/start': (call) => ({
      body: { auth_url: beginSignIn(call, connectorOf(call).provider) },
    }),
    'POST /api/connections/gmail/connect': (call) => ({
      body: { redirect_url: beginSignIn(call, 'gmail_composio') },
    }),
    'POST /api/connections/apps/{slug}/connect': (call) => {
      const app = apps.find(({ slug, connectable }) => slug === call.ids.slug && connectable);
      if (!app) throw new Refusal(404, 'This app cannot be connected');
      return { body: { redirect_url: beginSignIn(call, `composio:${app.slug}`) } };
    },
    'POST /api/connections/mcp/connect': (call) => {
      const [url, label] = [asText(call.body.url), asText(call.body.label)];
      if (isWrong(url) || isWrong(call.body.token)) throw new Refusal(422, 'No MCP server answered');
      return { body: { instance: save(accountOf(call).id, 'mcp', label || url), tool_count: 3 } };
    },
    'POST /api/connections/connectors/{provider}/connect': (call) => {
      const { provider, label } = connectorOf(call);
      if (!asText(call.body.token)) throw new Refusal(400, 'A token is required');
      if (isWrong(call.body.token)) throw new Refusal(400, 'The service refused the token');
      return { body: { instance: save(accountOf(call).id, provider, asText(call.body.name) || label) } };
    },
    'POST /api/connections/connectors/{provider}/disconnect': (call) => {
      const { provider } = connectorOf(call);
      const ended = instancesOf(call, provider);
      saved = saved.filter(({ instance }) => !ended.includes(instance));
      if (provider === wholeAccountProvider) ownersWithFlag.delete(accountOf(call).id);
      return { body: { ok: true } };
    },

    ...grantRoutes('/api/connections/imap/{id}/agents', ['imap']),
    ...grantRoutes('/api/connections/instances/{id}/grants', ['instances', 'apps']),
    'DELETE /api/connections/{family}/{id}': (call) => {
      saved.splice(saved.indexOf(savedWith(call, call.ids.id, [asText(call.ids.family)])), 1);
      return { body: { ok: true } };
    },
  };

  return {
    routes,
    instancesOf,
    share(call: Call, instanceId: string, agentId: string) {
      const { agentIds } = savedWith(call, instanceId);
      if (!agentIds.includes(agentId)) agentIds.push(agentId);
    },
    addAccount,
    /** The catalogue grows to some 500 services. */
    addManyServices() {
      for (let n = apps.length + connectors.length; n < 500; n++)
        apps.push(managedApp(`service-${n}`, `Service ${n}`, 'other', `What service number ${n} does.`));
    },
    /** From now on a sign-in at this provider needs nobody to finish it. */
    finishSignInsAfter: (ms: number, provider: string, label: string) =>
      void finishing.set(provider, { ms, label }),
  };
}

function connectorOf({ ids }: Call) {
  const connector = connectors.find(({ provider }) => provider === ids.provider);
  if (!connector) throw new Refusal(404, 'Unknown provider');
  return connector;
}
