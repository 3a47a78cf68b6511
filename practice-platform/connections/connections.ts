// The owners' outside accounts: what can be connected, what is connected, and which agents and apps may use it.
import { practiceAccounts, type Accounts } from '../accounts/accounts.ts';
import { sentIds } from '../businesses/collection.ts';
import type { Errands } from '../errands/errands.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import { openConnectionStore } from './connection-store.ts';
import { connectors, managedApp, moreApps, readyApps, type ManagedApp } from './services.ts';

/** A token, a password or an address that contains "wrong" is refused. */
export const isWrong = (given: unknown) => /wrong/i.test(asText(given));

export type Connections = ReturnType<typeof openConnections>;

export function openConnections(accounts: Accounts, errands: Errands) {
  const { accountOf } = accounts;
  const store = openConnectionStore(accounts);
  const { savedOf, savedWith, save, remove, providersOf } = store;
  const apps = readyApps();
  const services = [...connectors];
  const finishing = new Map<string, { ms: number; label: string }>();

  const instancesOf = (call: Call, provider?: string | null) =>
    savedOf(call, provider).map(({ instance }) => instance);

  /** Begins a sign-in and returns its address for the browser. */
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

  /**
   * Connects an account and returns the new connection's id. The id is empty if the provider can be connected only
   * once.
   */
  function connect(owner: string, provider: string, label = 'New account') {
    const state = providersOf(owner)[provider];
    if (state) {
      Object.assign(state, { connected: true, name: label, display_name: label, needs_reconnect: false });
      return '';
    }
    const mailbox = provider === 'gmail_composio' ? { email: label, via: 'google' as const } : undefined;
    return save(owner, provider, label, { mailbox }).id;
  }

  /**
   * Finishes the latest open sign-in at the provider. Without one, connects an account for the first practice owner.
   */
  function addAccount(provider: string, label?: string): string {
    const before = store.all().length;
    if (errands.finish('sign-in', provider, label)) return store.all()[before]?.instance.id ?? '';
    return connect(practiceAccounts[0]!.id, provider, label);
  }

  function connectorOf({ ids }: Call) {
    const connector = services.find(({ provider }) => provider === ids.provider);
    if (!connector) throw new Refusal(404, 'Unknown provider');
    return connector;
  }

  const listedApp = (call: Call) => (app: ManagedApp) => {
    return { ...app, instances: instancesOf(call, `composio:${app.slug}`) };
  };

  const mailboxDoor = '/api/connections/imap/{id}/agents';
  const grantsDoor = '/api/connections/instances/{id}/grants';

  const routes: Routes = {
    'GET /api/connections/connectors': (call) => ({
      body: { connectors: services.map((row) => ({ ...row, instances: instancesOf(call, row.provider) })) },
    }),
    'GET /api/connections/imap/presets': (call) => {
      accountOf(call);
      return { body: { gmail_quick_connect: true, allowed_ports: [993, 143], presets } };
    },
    /** Lists popular apps; a search covers all. */
    'GET /api/connections/apps': (call) => {
      const wanted = call.query.get('search')?.toLowerCase();
      const found = [...apps, ...(wanted ? moreApps : [])].filter(({ name }) =>
        name.toLowerCase().includes(wanted ?? ''),
      );
      const connected = savedOf(call)
        .map(({ instance }) => instance)
        .filter(({ provider }) => provider.startsWith('composio:'));
      return {
        body: {
          enabled: true,
          credits_per_call: 2,
          items: found.slice(0, Number(call.query.get('limit')) || undefined).map(listedApp(call)),
          connected: connected.map(({ id, label, provider }) => ({ id, label, toolkit: provider.slice(9) })),
        },
      };
    },
    'GET /api/connections/instances': (call) => ({
      body: {
        instances: instancesOf(call, call.query.get('provider')),
        providers: providersOf(accountOf(call).id),
      },
    }),
    'POST /api/connections/instances': (call) => {
      const { provider, label, scope } = call.body;
      const instance = save(accountOf(call).id, asText(provider), asText(label));
      return { body: { instance: Object.assign(instance, { scope }) } };
    },
    'PUT /api/connections/instances/{id}': (call) => {
      const { instance } = savedWith(call, call.ids.id);
      const { label = instance.label, scope = instance.scope } = call.body;
      return { body: { instance: Object.assign(instance, { label, scope }) } };
    },

    'GET /api/connections/oauth/{provider}/start': (call) => ({
      body: { auth_url: beginSignIn(call, connectorOf(call).provider) },
    }),
    'POST /api/connections/gmail/connect': (call) => ({
      body: { redirect_url: beginSignIn(call, 'gmail_composio') },
    }),
    'POST /api/connections/apps/{slug}/connect': (call) => {
      const app = [...apps, ...moreApps].find(
        ({ slug, connectable }) => slug === call.ids.slug && connectable,
      );
      if (!app) throw new Refusal(404, 'This app cannot be connected');
      return { body: { redirect_url: beginSignIn(call, `composio:${app.slug}`) } };
    },
    'POST /api/connections/mcp/connect': (call) => {
      const [url, label] = [asText(call.body.url), asText(call.body.label)];
      if (isWrong(url) || isWrong(call.body.token)) throw new Refusal(422, 'No MCP server answered');
      const instance = save(accountOf(call).id, 'mcp', label || url);
      return { body: { instance: Object.assign(instance, { scope: { tool_count: 3 } }), tool_count: 3 } };
    },
    'POST /api/connections/connectors/{provider}/connect': (call) => {
      const { provider, label } = connectorOf(call);
      if (!asText(call.body.token)) throw new Refusal(400, 'A token is required');
      if (isWrong(call.body.token)) throw new Refusal(400, 'The service refused the token');
      return { body: { instance: save(accountOf(call).id, provider, asText(call.body.name) || label) } };
    },
    'POST /api/connections/connectors/{provider}/disconnect': (call) => {
      const { provider } = connectorOf(call);
      remove(savedOf(call, provider));
      const state = providersOf(accountOf(call).id)[provider];
      if (state) state.connected = false;
      return { body: { ok: true } };
    },

    [`GET ${mailboxDoor}`]: (call) => ({
      body: { agent_ids: savedWith(call, call.ids.id, ['imap']).agentIds },
    }),
    [`PUT ${mailboxDoor}`]: (call) => {
      const agent_ids = sentIds(call, 'agent_ids');
      savedWith(call, call.ids.id, ['imap']).agentIds = agent_ids;
      return { body: { agent_ids } };
    },
    [`GET ${grantsDoor}`]: (call) => {
      const { agentIds, appIds } = savedWith(call, call.ids.id);
      return { body: { agent_ids: agentIds, app_ids: appIds } };
    },
    /** Replaces the agents and the apps that may use the account. If no apps are sent, no app may use it. */
    [`PUT ${grantsDoor}`]: (call) => {
      const saved = savedWith(call, call.ids.id);
      saved.agentIds = sentIds(call, 'agent_ids');
      saved.appIds = call.body.app_ids === undefined ? [] : sentIds(call, 'app_ids');
      return { body: { agent_ids: saved.agentIds } };
    },
    [`PATCH ${grantsDoor}`]: (call) => {
      const saved = savedWith(call, call.ids.id);
      const agentId = asText(call.body.agent_id);
      saved.agentIds = saved.agentIds.filter((id) => id !== agentId);
      if (call.body.enabled) saved.agentIds.push(agentId);
      return { body: { ok: true } };
    },
    'DELETE /api/connections/{family}/{id}': (call) => {
      remove([savedWith(call, call.ids.id, [asText(call.ids.family)])]);
      return { body: { ok: true } };
    },
  };

  return {
    routes,
    store,
    instancesOf,
    beginSignIn,
    share(call: Call, instanceId: string, agentId: string) {
      const { agentIds } = savedWith(call, instanceId);
      if (!agentIds.includes(agentId)) agentIds.push(agentId);
    },
    addAccount,
    /** The full name of a provider, for a link that contains only the last part of it. */
    providerCalled: (name: string) =>
      services.some(({ provider }) => provider === name) ? name : `composio:${name}`,
    /** Extends the catalogue to about 500 services. */
    addManyServices() {
      for (let n = apps.length + services.length; n < 500; n++)
        apps.push(managedApp(`service-${n}`, `Service ${n}`, 'other', `What service number ${n} does.`));
    },
    /** Extends the platform's own connectors to 300. */
    addManyConnectors() {
      const model = services.find(({ provider }) => provider === 'telegram')!;
      for (let n = services.length; n < 300; n++)
        services.push({ ...model, provider: `connector-${n}`, label: `Connector ${n}` });
    },
    /** From now on each sign-in at this provider succeeds after `ms`. `label` names the connected account. */
    finishSignInsAfter: (ms: number, provider: string, label: string) =>
      void finishing.set(provider, { ms, label }),
  };
}

const presets = [
  {
    key: 'gmail',
    label: 'Gmail',
    help: 'Google Account → Security → App passwords',
    help_url: 'https://account.gmail.practice.example/app-passwords',
  },
  { key: 'outlook', label: 'Outlook.com', help: 'Microsoft account → Security → App passwords' },
  { key: 'yahoo', label: 'Yahoo Mail', help: 'Account security → Generate app password' },
  { key: 'icloud', label: 'iCloud Mail' },
  { key: 'fastmail', label: 'Fastmail', help: 'Settings → Privacy & Security → App passwords' },
];
