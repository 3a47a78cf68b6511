// The routes that this screen calls, and the records made from the answers.
import { route } from '../../../shared/platform-path.ts';
import { orFound } from '../../shared/unanswered.ts';
import { asList, asRecord, asText, texts, type ScreenContext } from '../host/index.ts';

const KEYS = '/api/auth/api-keys';

/** A key as the platform lists it. The list never contains the full key. */
export interface AccountApiKey {
  id: string;
  label: string;
  key_prefix: string;
  is_active: boolean;
  created_at: string;
}

export async function listKeys(ctx: ScreenContext): Promise<AccountApiKey[]> {
  return asList(asRecord(await ctx.get(KEYS)).keys).map(readKey);
}

/**
 * Creates a key and returns it in full, which the platform does only this once. Returns an empty text if the answer was
 * lost; the key may exist all the same.
 */
export const createKey = (ctx: ScreenContext, label: string): Promise<string> =>
  orFound(
    KEYS,
    async () => asText(asRecord(await ctx.api('POST', KEYS, { label })).key),
    async () => '',
  );

export async function revokeKey(ctx: ScreenContext, id: string) {
  await ctx.api('DELETE', route`/api/auth/api-keys/${id}`);
}

function readKey(entry: unknown): AccountApiKey {
  const key = asRecord(entry);
  return {
    ...texts(key, 'id', 'label', 'key_prefix', 'created_at'),
    is_active: key.is_active !== false,
  };
}
