// The routes that this screen calls, and the records made from the answers. No answer contains a secret's value.
import { route } from '../../../shared/platform-path.ts';
import { asList, asNumber, asRecord, asText, texts, type ScreenContext } from '../host/index.ts';

export interface CloudSecret {
  id: string;
  name: string;
  description: string;
  agent_ids: string[];
  app_ids: string[];
  revoked: boolean;
  use_count: number;
  last_used_at: string;
  rotated_at: string;
}

export interface SecretUse {
  /** The id of the agent or app that used the secret. */
  target_id: string;
  tool: string;
  host: string;
  unattended: boolean;
  created_at: string;
}

/** The records are stored on the disk, so they lack the previews, each of which shows a part of a secret's value. */
export async function listSecrets(ctx: ScreenContext) {
  const entries = asList(asRecord(await ctx.get('/api/connections/secrets')).secrets).map(asRecord);
  return {
    secrets: entries.map(readSecret),
    previews: new Map(entries.map(({ id, preview }) => [asText(id), asText(preview)])),
  };
}

export const addSecret = (ctx: ScreenContext, secret: { name: string; value: string; description: string }) =>
  ctx.api('POST', '/api/connections/secrets', secret);

export const replaceValue = (ctx: ScreenContext, id: string, value: string) =>
  ctx.api('SET', route`/api/connections/secrets/${id}/rotate`, { value });

export const revokeSecret = (ctx: ScreenContext, id: string) =>
  ctx.api('SET', route`/api/connections/secrets/${id}/revoke`);

export const restoreSecret = (ctx: ScreenContext, id: string) =>
  ctx.api('SET', route`/api/connections/secrets/${id}/restore`);

export const deleteSecret = (ctx: ScreenContext, id: string) =>
  ctx.api('DELETE', route`/api/connections/secrets/${id}`);

export async function listUses(ctx: ScreenContext, id: string): Promise<SecretUse[]> {
  const { uses } = asRecord(await ctx.get(route`/api/connections/secrets/${id}/uses?limit=100`));
  return asList(uses).map(asRecord).map(readUse);
}

const idsOf = (list: unknown) => asList(list).map(asText);

const readSecret = (secret: Record<string, unknown>): CloudSecret => ({
  ...texts(secret, 'id', 'name', 'description', 'last_used_at', 'rotated_at'),
  agent_ids: idsOf(secret.agent_ids),
  app_ids: idsOf(secret.app_ids),
  revoked: !!secret.revoked,
  use_count: asNumber(secret.use_count),
});

const readUse = (use: Record<string, unknown>): SecretUse => ({
  ...texts(use, 'target_id', 'tool', 'host', 'created_at'),
  unattended: !!use.unattended,
});
