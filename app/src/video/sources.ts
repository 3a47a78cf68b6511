/** Gets a file for each source of a plan: one that the owner's approval card listed, or one that is downloaded. */
import { createHash } from 'node:crypto';
import { mkdir, open, rename } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { answerInTime } from '../foundation/limited-body.ts';
import { receiveFile } from '../foundation/received-file.ts';
import { request, requestOutside, isPlatformAddress } from '../platform/request.ts';
import { isAccountFile } from '../shared/platform-path.ts';
import { sourceKind, sourcesOf } from './plan/plan-sources.ts';
import type { VideoPlan } from './plan/video-plan.ts';
import { isPublicAddress, type IsPublic } from '../foundation/public-host.ts';

const MAX_ASSET_BYTES = 2 * 1024 ** 3;

const EXT_BY_TYPE: Record<string, string> = {
  'video/mp4': '.mp4',
  'video/quicktime': '.mov',
  'video/webm': '.webm',
  'audio/mpeg': '.mp3',
  'audio/wav': '.wav',
  'audio/x-wav': '.wav',
  'audio/mp4': '.m4a',
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/webp': '.webp',
  'image/gif': '.gif',
  'image/svg+xml': '.svg',
};

/** The path of one of the account's files on the platform. Empty for all other addresses. */
export function platformPath(address: string): string {
  let path = address.trim();
  if (/^https?:\/\//i.test(path)) {
    if (!isPlatformAddress(path)) return '';
    path = path.replace(/^https?:\/\/[^/?#]*/i, '').replace(/[?#].*/s, '');
  }
  return !path.includes('..') && isAccountFile(path) ? path : '';
}

interface ResolveOptions {
  /** Returns the real path of a local file that may be read. Rejects for all others. */
  localFile(path: string): Promise<string>;
  folder: string;
  signal?: AbortSignal;
  isPublic?: IsPublic;
}

/** Gets all files that the plan uses. Maps each path or address in the plan to the file on this computer. */
export async function resolveSources(plan: VideoPlan, options: ResolveOptions): Promise<Map<string, string>> {
  const folder = join(options.folder, 'dl');
  await mkdir(folder, { recursive: true });
  const files = new Map<string, string>();
  for (const source of new Set(sourcesOf(plan))) {
    const isLocal = sourceKind(source) === 'local';
    files.set(
      source,
      await (isLocal ? options.localFile(source) : fetchSource(source, { ...options, folder })),
    );
  }
  return files;
}

async function fetchSource(source: string, { folder, signal, isPublic }: ResolveOptions): Promise<string> {
  const path = platformPath(source);
  if (!path && sourceKind(source) === 'platform')
    throw new Error(`not a platform file: ${source.slice(0, 120)}`);
  const answer = path ? await fetchPlatformFile(path, signal) : await fetchPublic(source, signal, isPublic);
  const what = path ? path.replace(/[?#].*/s, '') : new URL(source).host;
  if (!answer.ok) {
    await answer.body?.cancel();
    throw new Error(`could not fetch ${what}: HTTP ${answer.status}`);
  }
  const fetched = join(folder, createHash('sha1').update(source).digest('hex').slice(0, 16));
  const file = await open(fetched, 'wx', 0o600);
  await receiveFile(answer, file, { most: MAX_ASSET_BYTES, tooLarge: 'a file of the plan is too large' });
  const { pathname } = new URL(path || source, 'http://platform');
  const type = answer.headers.get('content-type')?.split(';')[0]?.trim().toLowerCase() ?? '';
  const [ending = EXT_BY_TYPE[type] ?? ''] = /^\.[a-z\d]{1,8}$/.exec(extname(pathname).toLowerCase()) ?? [];
  await rename(fetched, fetched + ending);
  return fetched + ending;
}

/** Loads a file of the platform. Sends the session, so it follows no redirects. */
export const fetchPlatformFile = (path: string, signal?: AbortSignal) =>
  answerInTime((timed) => request(path, { signal: timed, follow: false, business: false }), signal);

/** Loads a file from a public address. Fails if a redirect leads to an address that isn't public. */
async function fetchPublic(source: string, signal?: AbortSignal, isPublic: IsPublic = isPublicAddress) {
  function checkRedirect(address: string) {
    if (!isPublic(address))
      throw new Error(`only public https addresses can be fetched: ${address.slice(0, 120)}`);
  }
  checkRedirect(source);
  return answerInTime(
    (timed) => requestOutside(source, { signal: timed, checkRedirect, staysOutside: true }),
    signal,
  );
}
