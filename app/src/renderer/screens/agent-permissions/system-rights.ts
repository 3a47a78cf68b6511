// Who may edit an app that the owner built: the platform's routes, and the check of the form.
import { route } from '../../../shared/platform-path.ts';
import {
  asList,
  asNumber,
  asRecord,
  asText,
  listIn,
  readFailure,
  texts,
  type ScreenContext,
} from '../host/index.ts';
import { readNamed, type Named } from '../kits/account/index.ts';

export const SCOPES = ['global', 'group', 'agent'] as const;
export type Scope = (typeof SCOPES)[number];

/** A right to edit an app, as the owner has described it in the form. */
export interface Wish {
  appId: string;
  phone: string;
  name: string;
  scope: Scope;
  /** The id of the WhatsApp group or agent that the right is limited to. */
  place: string;
}

export interface Right {
  id: string;
  name: string;
  phone: string;
  scope: Scope;
  place: string;
  /** The name of the person who granted the right; empty if the owner did. */
  by: string;
  channel: string;
  at: string;
}

export interface LogEntry {
  action: string;
  actor: string;
  /** The actor's number; empty for the owner. */
  phone: string;
  detail: string;
  channel: string;
  at: string;
}

export function missingIn({ appId, phone, scope, place }: Wish) {
  if (!appId || !phone) return 'acc_perms_need_phone';
  if (scope === 'global' || place) return undefined;
  return scope === 'group' ? 'acc_perms_need_group' : 'acc_perms_need_agent';
}

export function readRight(entry: unknown): Right {
  const one = asRecord(entry);
  return {
    ...texts(one, 'id', 'channel'),
    name: asText(one.grantee_name),
    phone: asText(one.grantee_id),
    scope: SCOPES.find((known) => known === one.ctx_type) ?? 'global',
    place: asText(one.ctx_value),
    by: asText(one.granted_by_name),
    at: asText(one.created_at),
  };
}

function readEntry(entry: unknown): LogEntry {
  const one = asRecord(entry);
  const actor = asText(one.actor_id);
  return {
    ...texts(one, 'action', 'detail', 'channel'),
    actor: asText(one.actor_name),
    phone: actor === 'owner' ? '' : actor,
    at: asText(one.created_at),
  };
}

export const systemRights = (ctx: ScreenContext) => ({
  /** Whether the platform lets owners share the right to edit an app. A 404 means no; other failures are thrown. */
  async isOn(): Promise<boolean> {
    try {
      return asRecord(await ctx.get('/api/system-grants/config')).enabled === true;
    } catch (failure) {
      if (readFailure(failure).status === 404) return false;
      throw failure;
    }
  },
  apps: async (): Promise<Named[]> =>
    listIn(await ctx.get('/api/apps'), 'apps')
      .map((app) => texts(app, 'id', 'name', 'title'))
      .map(({ id, name, title }) => ({ id, name: name || title || id })),
  agents: async (): Promise<Named[]> =>
    listIn(await ctx.get('/api/agents'), 'agents')
      .filter((agent) => asRecord(asRecord(agent).metadata).is_agent_manager !== true)
      .map(readNamed),
  rights: async (appId: string) =>
    asList(asRecord(await ctx.get(route`/api/system-grants?app_id=${appId}`)).grants).map(readRight),
  log: async (appId: string) =>
    asList(asRecord(await ctx.get(route`/api/system-grants/audit?app_id=${appId}&limit=300`)).audit).map(
      readEntry,
    ),
  /** Returns whether the number already had the right. */
  async grant({ appId, phone, name, scope, place }: Wish): Promise<boolean> {
    const answer = await ctx.api('POST', '/api/system-grants', {
      app_id: appId,
      grantee_phone: phone,
      grantee_name: name,
      ctx_type: scope,
      ctx_value: scope === 'global' ? '' : place,
    });
    return asRecord(answer).already === true;
  },
  /** Returns how many rights were revoked, including the rights that this person had granted to others. */
  revoke: async ({ id }: Right): Promise<number> =>
    asNumber(asRecord(await ctx.api('SET', route`/api/system-grants/${id}/revoke`)).revoked_count) || 1,
});
