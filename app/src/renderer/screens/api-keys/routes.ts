// All that this screen asks of the platform, and the records it makes of the answers.
import { route } from '../../../shared/platform-path.ts';
import { asList, asRecord, asText, type ScreenContext } from '../host/index.ts';

/** The full key is never part of it. */
export interface AccountApiKey {
  id: string;
  label: string;
  key_prefix: string;
  is_active: boolean;
  created_at: string;
}

export async function listKeys(ctx: ScreenContext): Promise<AccountApiKey[]> {
  return asList(asRecord(await ctx.get('/api/auth/api-keys')).keys).map(readKey);
}

/** Answers the full key, which the platform tells only now. Empty when its answer held none. */
export async function createKey(ctx: ScreenContext, label: string): Promise<string> {
  return asText(asRecord(await ctx.api('POST', '/api/auth/api-keys', { label })).key);
}

export async function revokeKey(ctx: ScreenContext, id: string) {
  await ctx.api('DELETE', route`/api/auth/api-keys/${id}`);
}

function readKey(entry: unknown): AccountApiKey {
  const key = asRecord(entry);
  return {
    id: asText(key.id),
    label: asText(key.label),
    key_prefix: asText(key.key_prefix),
    is_active: key.is_active !== false,
    created_at: asText(key.created_at),
  };
}
