/** Reads the owner's apps and their pictures, with a short-lived token that only this file uses. */
import { dataAddress } from '../foundation/data-address.ts';
import { readBodyLimited } from '../foundation/limited-body.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { route } from '../shared/platform-path.ts';
import type { AppRecord, AppThumbnail } from '../shared/records/panel.ts';
import { api, apiBase } from './client.ts';
import { abortable, request } from './request.ts';

const PICTURE_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];
const MOST_PICTURE_BYTES = 3 * 1024 * 1024;

export async function listApps(): Promise<AppRecord[]> {
  const [secret, base] = [loadSessionSecret(), apiBase()];
  const isSameSession = () => secret === loadSessionSecret() && base === apiBase();
  const timeoutMs = 20_000;

  const { token } = await api<{ token?: string }>('GET', '/api/auth/session-token', undefined, { timeoutMs });
  if (!token || !isSameSession()) throw sessionChanged();
  const headers = { Authorization: `Bearer ${token}` };
  const apps = await api<AppRecord[]>('GET', '/api/apps', undefined, { timeoutMs, headers });
  if (!isSameSession()) throw sessionChanged();
  if (!Array.isArray(apps)) throw new Error('Invalid app catalog response');
  return apps;
}

/** Reads an app's picture. Never fails, since the app can be shown without one. */
export async function thumbnail(appId: string, timeoutMs = 12_000): Promise<AppThumbnail> {
  if (!/^[\w-]{1,160}$/.test(appId ?? '')) return { status: 'refused' };
  try {
    return await abortable({ timeoutMs }, (signal) => readPicture(appId, signal));
  } catch {
    return { status: 'unavailable' };
  }
}

async function readPicture(appId: string, signal: AbortSignal): Promise<AppThumbnail> {
  const answer = await request(route`/api/apps/${appId}/thumbnail.png`, {
    business: false,
    follow: false,
    signal,
  });
  const type = (answer.headers.get('content-type') ?? '').replace(/;.*/, '').trim().toLowerCase();
  if (!answer.ok || !PICTURE_TYPES.includes(type)) {
    await answer.body?.cancel();
    return { status: answer.ok ? 'refused' : 'unavailable' };
  }
  const bytes = await readBodyLimited(answer, MOST_PICTURE_BYTES);
  if (!bytes.length) return { status: 'unavailable' };
  return { status: 'ok', data_url: await dataAddress(type, bytes) };
}

const sessionChanged = () => new Error('App session changed. Try again.');
