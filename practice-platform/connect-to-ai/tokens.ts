// The tokens with which outside AI clients access an account, and the log of their calls.
import { randomBytes, randomUUID } from 'node:crypto';
import { practiceAccounts, type Accounts } from '../accounts/accounts.ts';
import { sentIds } from '../businesses/collection.ts';
import { asText, Refusal, timeAt, type Routes } from '../server/routes.ts';

interface Client {
  key: string;
  name: string;
  version: string;
  detail?: string;
  last_seen_at: number;
}

export interface Token {
  id: string;
  owner: string;
  secret: string;
  label: string;
  app_id: string;
  scopes: string[];
  status: string;
  created_at: number;
  expires_at?: number;
  revoked_at?: number;
  last_activity_at?: number;
  usage_count: number;
  clients: Client[];
  kind?: 'oauth';
  renews?: boolean;
  connection?: { id: string; name: string; key: string };
}

export interface Call {
  owner: string;
  tool_name: string;
  status: string;
  app_id: string;
  token_label: string;
  error_message: string;
  created_at: string;
}

/** The times of tokens are in seconds. */
export const secondsAgo = (hours: number) => Math.round(Date.now() / 1000 - hours * 3600);

const ofDana = (label: string, daysOld: number, more: Partial<Token>): Token => ({
  id: randomUUID(),
  owner: practiceAccounts[0]!.id,
  secret: `mcp_${randomBytes(24).toString('hex')}`,
  label,
  app_id: '',
  scopes: ['read', 'files:read', 'data:read'],
  status: 'active',
  created_at: secondsAgo(daysOld * 24),
  usage_count: 0,
  clients: [],
  ...more,
});

const desk = { key: 'desk', name: 'Desk Assistant', version: '4.2' };
const planner = { id: 'conn_7f31', name: 'Planner AI', key: 'planner' };

export const tokensAtStart = (): Token[] => [
  ofDana('Account MCP - Order ahead', 12, {
    app_id: 'app-orders',
    scopes: ['read', 'files:read', 'files:write', 'payments:read'],
    usage_count: 214,
    last_activity_at: secondsAgo(3),
    clients: [{ ...desk, detail: 'macOS', last_seen_at: secondsAgo(3) }],
  }),
  ofDana('Account MCP - all owned apps', 400, { status: 'expired', expires_at: secondsAgo(35 * 24) }),
  ofDana('Old laptop', 220, { status: 'revoked', revoked_at: secondsAgo(90 * 24), usage_count: 31 }),
  ofDana('Platform OAuth Planner AI', 3, {
    kind: 'oauth',
    renews: true,
    connection: planner,
    usage_count: 12,
    last_activity_at: secondsAgo(30),
    clients: [{ key: 'planner', name: 'Planner AI', version: '1.9', last_seen_at: secondsAgo(30) }],
  }),
  ofDana('Platform OAuth Planner AI', 33, {
    kind: 'oauth',
    status: 'replaced',
    connection: planner,
    usage_count: 40,
    last_activity_at: secondsAgo(80),
  }),
];

export const callsAtStart = (tokens: Token[]): Call[] =>
  [
    ['list_apps', 'success', ''],
    ['read_files', 'success', ''],
    ['write_files', 'error', 'The file is open in the editor'],
  ].map(([tool_name = '', status = '', error_message = ''], at) => ({
    owner: practiceAccounts[0]!.id,
    tool_name,
    status,
    error_message,
    app_id: 'app-orders',
    token_label: tokens[0]!.label,
    created_at: timeAt(Date.now() - (at + 3) * 3600_000),
  }));

export function tokenRoutes({ accountOf }: Accounts, tokens: Token[], calls: Call[]): Routes {
  return {
    'GET /api/auth/mcp-tokens': (call) => {
      const { id } = accountOf(call);
      return {
        body: {
          tokens: tokens
            .filter(({ owner }) => owner === id)
            .map(({ secret, owner: _, ...token }) => ({ ...token, token_prefix: secret.slice(0, 10) })),
          quota: { mcp_calls_per_24h: 5000, mcp_calls_per_minute: 60 },
        },
      };
    },
    'POST /api/auth/mcp-tokens': (call) => {
      const owner = accountOf(call).id;
      const scopes = sentIds(call, 'scopes');
      if (!scopes.length) throw new Refusal(422, 'Choose at least one permission.');
      const label = asText(call.body.label);
      const made = { ...ofDana(label, 0, { app_id: asText(call.body.app_id), scopes }), owner };
      tokens.unshift(made);
      return { body: { id: made.id, token: made.secret, scopes } };
    },
    'DELETE /api/auth/mcp-tokens/{id}': (call) => {
      const token = tokens.find(({ id, owner }) => id === call.ids.id && owner === accountOf(call).id);
      if (!token) throw new Refusal(404, 'Token not found');
      Object.assign(token, { status: 'revoked', revoked_at: secondsAgo(0) });
      return { body: { ok: true } };
    },
    'GET /api/mcp/audit': (call) => {
      const { id } = accountOf(call);
      return {
        body: {
          logs: calls.filter(({ owner }) => owner === id).map((one) => ({ ...one, owner: undefined })),
        },
      };
    },
  };
}
