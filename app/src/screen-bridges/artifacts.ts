/** Lists, reads and saves files that agents have made. They are stored on the platform or at other web addresses. */
import { asList } from '../foundation/outside-values.ts';
import { api, apiBase, PlatformError } from '../platform/client.ts';
import { isPlatformAddress } from '../platform/request.ts';
import { checkedPath, route } from '../shared/platform-path.ts';
import type {
  Artifact,
  ArtifactList,
  DownloadRequest,
  DownloadResult,
  NotFetched,
} from '../shared/records/media.ts';
import { isWebAddress, nameFromUrl } from '../shared/web-address.ts';
import { fetchBytes, MAX_INLINE_PLAYABLE_BYTES } from './private-media.ts';
import { askWhereToSave, safeFileName, saveAt, saveInDownloads } from './saved-files.ts';

const MAX_DOWNLOAD_BYTES = 200 * 1024 * 1024;

export async function listArtifacts(agentId: string, conversationId?: string): Promise<ArtifactList> {
  const path = route`/api/agent-artifacts?agent_id=${agentId ?? ''}&conversation_id=${conversationId || undefined}&limit=200`;
  try {
    const { artifacts } = Object(await api('GET', path)) as { artifacts?: unknown };
    return { enabled: true, artifacts: asList(artifacts).map(normalizeArtifact) };
  } catch (failure) {
    // the platform has its list of agents' files switched off
    if (failure instanceof PlatformError && failure.status === 404) return { enabled: false, artifacts: [] };
    throw failure;
  }
}

/** Saves a file that agents have made. If that throws, an existing file is unchanged. */
export async function downloadArtifact({ url, title, save_as }: DownloadRequest): Promise<DownloadResult> {
  const reason = whyRefused(url);
  if (reason) return { ok: false, status: 'refused', reason };
  const name = filenameFor(url, title);
  const asks = save_as !== false;
  const address = resolveUrl(url);
  const chosen = asks ? await askWhereToSave(name) : null;
  if (asks && !chosen) return { ok: false, status: 'cancelled' };

  const fetched = await fetchBytes(address, MAX_DOWNLOAD_BYTES);
  if (fetched.status !== 'ok') return { ok: false, ...fetched };
  const { body, type } = fetched;
  const saved_path = await (chosen ? saveAt(chosen, body) : saveInDownloads(name, body));
  return { ok: true, status: 'saved', saved_path, bytes: body.length, content_type: type };
}

/** Loads a file to show it in the app. */
export async function readFile(
  url: string,
): Promise<{ ok: true; body: Buffer } | ({ ok: false } & NotFetched)> {
  const reason = whyRefused(url);
  if (reason) return { ok: false, status: 'refused', reason };
  const fetched = await fetchBytes(resolveUrl(url), MAX_INLINE_PLAYABLE_BYTES);
  return fetched.status === 'ok' ? { ok: true, body: fetched.body } : { ok: false, ...fetched };
}

/** Saves a file that only the signed-in owner may load. The owner chooses the place before the file is loaded. */
export async function savePrivateFile(path: string, name: string) {
  const place = await askWhereToSave(safeFileName(name, 'download'));
  if (!place) return;
  const fetched = await fetchBytes(resolveUrl(path), MAX_DOWNLOAD_BYTES);
  if (fetched.status !== 'ok') throw new Error(fetched.status);
  await saveAt(place, fetched.body);
}

function normalizeArtifact(record: unknown): Artifact {
  const text = (field: keyof Artifact) => String(Object(record)[field] ?? '');
  return {
    ts: text('ts'),
    kind: text('kind') || 'file',
    title: text('title'),
    url: text('url'),
    run_id: text('run_id'),
    tool: text('tool'),
    origin: classify(text('url')),
  };
}

function classify(url: string): Artifact['origin'] {
  if (url.startsWith('/') || isPlatformAddress(url)) return 'platform';
  return URL.canParse(url) ? 'external' : 'invalid';
}

/** The name in the address if it has a file ending, or else the title. */
export function filenameFor(url: string, title = ''): string {
  const last = nameFromUrl(resolveUrl(url));
  return safeFileName(last.includes('.') ? last : String(title ?? '').trim() || last, 'artifact');
}

const resolveUrl = (url: string) => (url.startsWith('/') ? apiBase() + url : url);

/** Why the address may not be loaded; empty if it may. */
function whyRefused(url: unknown): string {
  if (typeof url !== 'string' || classify(url) === 'invalid') return 'invalid url';
  // agents don't encode blanks in file names
  if (url.startsWith('/')) return checkedPath(url.replaceAll(' ', '%20')) ? '' : 'invalid url';
  return isWebAddress(url) ? '' : 'only http(s)';
}
