// Access to the account as rows: one for each token, and one for all the tokens of a connected app.
import { asList, asNumber, asRecord, asText } from '../host/readers.ts';

export interface Client {
  key: string;
  name: string;
  version: string;
  detail: string;
  seenAt: number;
}

type Token = ReturnType<typeof readToken>;
export type TokenRow = ReturnType<typeof rowOf>;

const ORDER = ['active', 'expired', 'revoked', 'replaced'];
const rank = (status: string) => ORDER.indexOf(status) + 1 || 9;

/** Reads a token. Its times are in seconds; 0 means none. */
export function readToken(entry: unknown) {
  const one = asRecord(entry);
  const connection = asRecord(one.connection);
  const label = asText(one.label);
  return {
    id: asText(one.id),
    label,
    appId: asText(one.app_id),
    scopes: asList(one.scopes).map(asText),
    prefix: asText(one.token_prefix),
    status: asText(one.status),
    isActive: one.is_active === true,
    expiresAt: asNumber(one.expires_at),
    createdAt: asNumber(one.created_at),
    lastActivity: asNumber(one.last_activity_at) || asNumber(one.last_used_at),
    uses: asNumber(one.usage_count),
    renews: !!one.renews,
    revokedAt: asNumber(one.revoked_at),
    isOAuth: one.kind === 'oauth' || /^(Platform|Velmora) OAuth(?!\w)/.test(label),
    connection: { id: asText(connection.id), name: asText(connection.name), key: asText(connection.key) },
    clients: asList(one.clients)
      .map(asRecord)
      .map(({ key, name, version, detail, last_seen_at }): Client => ({
        key: asText(key) || asText(name),
        name: asText(name),
        version: asText(version),
        detail: asText(detail),
        seenAt: asNumber(last_seen_at),
      })),
  };
}

function statusOf({ status, isActive, expiresAt }: Token, now: number): string {
  if (status) return status;
  if (!isActive) return 'revoked';
  return expiresAt && expiresAt <= now ? 'expired' : 'active';
}

export function tokenRows(tokens: Token[], now: number): TokenRow[] {
  const groups = new Map<string, Token[]>();
  for (const token of tokens) {
    if (!token.id) continue;
    const { isOAuth, connection, label, id } = token;
    const key = isOAuth ? `oauth:${connection.id || label || id}` : `token:${id}`;
    groups.set(key, [...(groups.get(key) ?? []), token]);
  }
  const byState = (a: Token, b: Token) =>
    rank(statusOf(a, now)) - rank(statusOf(b, now)) || b.createdAt - a.createdAt;
  return [...groups]
    .map(([key, own]) => rowOf(key, own.toSorted(byState), now))
    .toSorted((a, b) => byState(a.token, b.token));
}

/** Makes one row for `tokens`, where active and new ones come first. The row has the first one's name and status. */
function rowOf(key: string, tokens: Token[], now: number) {
  const token = tokens[0]!;
  const { isOAuth, connection } = token;
  const clients = mergedClients(tokens);
  return {
    key,
    token,
    status: statusOf(token, now),
    clients: isOAuth ? withAppFirst(clients, connection) : clients,
    createdAt: Math.min(...tokens.map(({ createdAt }) => createdAt || Infinity)),
    lastActivity: Math.max(...tokens.map(({ lastActivity }) => lastActivity)),
    uses: tokens.reduce((sum, { uses }) => sum + uses, 0),
  };
}

function mergedClients(tokens: Token[]) {
  const latest = new Map<string, Client>();
  for (const client of tokens.flatMap(({ clients }) => clients)) {
    const known = latest.get(client.key);
    if (client.key && (!known || client.seenAt > known.seenAt)) latest.set(client.key, client);
  }
  return [...latest.values()].toSorted((a, b) => b.seenAt - a.seenAt);
}

function withAppFirst(clients: Client[], { name, key }: Token['connection']) {
  if (!name) return clients;
  const own = clients.find((client) => (key && client.key === key) || client.name === name);
  const first = own ?? { key: key || name, name, version: '', detail: '', seenAt: 0 };
  return [first, ...clients.filter((client) => client !== own)];
}
