/** The list of everything that can be connected, from four routes, as far as they answer. */
import { asFields, asRecords, textOrJson, type Fields } from '../foundation/outside-values.ts';
import { api } from '../platform/client.ts';
import type { CatalogConnector, ConnectionCatalog } from '../shared/records/connection.ts';
import { GMAIL, IMAP, managedApp, slugOf } from './providers.ts';
import { asInstances, LIST_LIMIT } from './saved-accounts.ts';

const SOURCES = ['connectors', 'imap/presets', 'apps', 'instances'];

export async function connectionCatalog(): Promise<ConnectionCatalog> {
  const reads = await Promise.allSettled(
    SOURCES.map((source) => api('GET', `/api/connections/${source}`, undefined, LIST_LIMIT)),
  );
  const failures = reads.filter((read) => read.status === 'rejected');
  if (failures.length === reads.length) throw failures[0]?.reason;
  const [own = {}, presets = {}, apps = {}, saved = {}] = reads.map((read) =>
    read.status === 'fulfilled' ? asFields(read.value) : {},
  );

  const connectors = [...asRecords(own['connectors']).map(ownConnector), ...managedApps(apps)];
  keepSavedAccounts(connectors, saved);
  if (presets['gmail_quick_connect'] === true) offerGmail(connectors);
  return { connectors, incomplete: failures.length > 0 };
}

function ownConnector(row: Fields): CatalogConnector {
  const isRunElsewhereOrOff = row['lane'] === 'composio' || row['lane'] === 'off';
  return {
    ...row,
    provider: textOrJson(row['provider']),
    instances: asInstances(row['instances']),
    ...(isRunElsewhereOrOff && { oauth_available: false, token_fallback: false, managed: true }),
  };
}

function managedApps({ items, enabled }: Fields): CatalogConnector[] {
  return asRecords(items)
    .filter(({ provider }) => provider === 'composio')
    .map(({ slug, name, description, category, connectable, instances }) => ({
      ...managedRow(managedApp(textOrJson(slug))),
      label: textOrJson(name) || textOrJson(slug),
      description: textOrJson(description),
      category: textOrJson(category),
      oauth_available: enabled === true && connectable === true,
      instances: asInstances(instances),
    }));
}

function keepSavedAccounts(connectors: CatalogConnector[], { instances }: Fields) {
  for (const instance of asInstances(instances).filter(({ provider }) => provider)) {
    let row = connectors.find(({ provider }) => provider === instance.provider);
    if (!row) connectors.push((row = managedRow(instance.provider)));
    if (!row.instances.some(({ id }) => id === instance.id)) row.instances.push(instance);
  }
}

function offerGmail(connectors: CatalogConnector[]) {
  let row = connectors.find(({ provider }) => provider === GMAIL);
  if (!row) connectors.unshift((row = managedRow(GMAIL)));
  row.oauth_available = true;
}

/** A row for a provider, made from its name alone. */
function managedRow(provider: string): CatalogConnector {
  return {
    provider,
    label: labelOf(provider),
    managed: true,
    oauth: true,
    oauth_available: false,
    instances: [],
  };
}

function labelOf(provider: string): string {
  if (provider === GMAIL) return 'Gmail';
  if (provider === IMAP) return 'IMAP';
  return slugOf(provider) ?? provider;
}
