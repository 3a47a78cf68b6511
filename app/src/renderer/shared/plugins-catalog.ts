// Turns the platform's connectors into entries of a catalogue. Only sorts and labels what the platform reports.
import type { CatalogConnector, ConnectionInstance } from '../../shared/records/connection.ts';

type Builtin = 'build_system' | 'create_image';

export interface CatalogEntry extends CatalogConnector {
  /** The id that all connectors merged into this entry share. */
  id: string;
  builtin?: Builtin;
  labelKey?: Builtin;
}

const providersOf = {
  mail: 'gmail gmail_composio imap outlook slack discord telegram microsoft_teams',
  files: 'google_drive googledrive google_sheets googlesheets dropbox box onedrive notion sharepoint',
  productivity: 'google_calendar googlecalendar calendly zoom asana monday todoist clickup trello',
  sales: 'hubspot salesforce pipedrive intercom zendesk freshdesk mailchimp klaviyo',
  payments: 'stripe paypal shopify woocommerce square paddle lemon_squeezy greeninvoice',
  developer: 'mcp github gitlab supabase vercel netlify cloudflare linear jira sentry',
  other: '',
};

export type Category = keyof typeof providersOf;
export type EntryStatus = 'builtin' | 'attention' | 'saved' | 'available' | 'unavailable';

const categories = Object.keys(providersOf) as Category[];
const categoryOf = new Map(
  categories.flatMap((name) => (providersOf[name].match(/\w+/g) ?? []).map((one) => [one, name] as const)),
);

export const pluginsCatalog = { categories, entries, category, status };

export const needsAttention = ({ status }: ConnectionInstance) =>
  Boolean(status) && !/^(active|connected|ready)$/i.test(String(status));

export const canSignIn = ({ oauth, oauth_available }: CatalogConnector) => Boolean(oauth && oauth_available);

export const takesToken = ({ managed, token_fallback, oauth }: CatalogConnector) =>
  !managed && Boolean(token_fallback || !oauth);

/**
 * Merges a service that is listed twice, as the platform's own connector and as an app of the integration service, into
 * one entry with all accounts.
 */
function entries(connectors: Partial<CatalogConnector>[]): CatalogEntry[] {
  const merged = new Map<string, CatalogEntry>();
  for (const { provider, instances, ...rest } of connectors) {
    if (!provider) continue;
    const id = rest.lane === 'composio' ? `composio:${rest.composio_slug || provider}` : provider;
    const earlier = merged.get(id);
    const accounts = [...(earlier?.instances ?? []), ...(instances ?? [])];
    merged.set(id, {
      ...(earlier && provider !== id ? earlier : { ...rest, provider, id }),
      instances: [...new Map(accounts.map((account) => [account.id, account])).values()],
    });
  }
  if (!merged.has('mcp'))
    merged.set('mcp', { id: 'mcp', provider: 'mcp', label: 'MCP', managed: true, instances: [] });
  return [...merged.values(), builtinEntry('build_system'), builtinEntry('create_image')];
}

function builtinEntry(builtin: Builtin): CatalogEntry {
  const id = `builtin:${builtin}`;
  return { id, provider: id, labelKey: builtin, builtin, instances: [] };
}

function category({ builtin, provider }: CatalogEntry): Category | 'builtin' {
  if (builtin) return 'builtin';
  return categoryOf.get(provider.replace(/^composio:/, '').toLowerCase()) ?? 'other';
}

function status(entry: CatalogEntry): EntryStatus {
  if (entry.builtin) return 'builtin';
  if (entry.instances.some(needsAttention)) return 'attention';
  if (entry.instances.length) return 'saved';
  return entry.provider === 'mcp' || canSignIn(entry) || takesToken(entry) ? 'available' : 'unavailable';
}
