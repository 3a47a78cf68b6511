/**
 * Requests of the main window's screens that neither make things (`making-screens.ts`) nor are written in React
 * (`web-screens.ts`). These screens may use any "/api/" route.
 */
import { asRecords, type Fields } from '../foundation/outside-values.ts';
import { api, apiBase, PlatformError, readData, textOf } from '../platform/client.ts';
import { streamSSE } from '../platform/event-stream.ts';
import type { FormPart } from '../platform/request-body.ts';
import { withBusiness } from '../platform/business-scope.ts';
import { abortable, isPlatformAddress, request } from '../platform/request.ts';
import { cut } from '../shared/cut.ts';
import { messageOf } from '../shared/error-mark.ts';
import { parsed } from '../shared/json-text.ts';
import { checkedPath } from '../shared/platform-path.ts';
import {
  METHODS,
  type ChunkAnswer,
  type ChunkRequest,
  type FoundRecord,
  type HeaderValues,
  type RecordAddress,
  type SaveOutcome,
  type ScreenApiRequest,
  type ScreenUploadRequest,
} from '../shared/records/screen.ts';
import { shell, type ShellPage } from '../shell/index.ts';
import { relayedStreams } from './relayed-streams.ts';
import { headersNamed, methodName, refusal, textEntries } from './request-rules.ts';
import { askWhereToSave, safeFileName, saveAt } from './saved-files.ts';
import { retriedWithBearer } from './session-bearer.ts';

const HEADERS = ['x-app-id', 'x-business-id', 'accept', 'x-requested-with'];
const LONGEST_PATH = 4000;
const LONGEST_STREAM_ID = 80;
const USUAL_WAIT = 300_000;
const LONGEST_WAIT = 600_000;
const RECORD_WAIT = 2000;

const streams = relayedStreams('screen:stream');

export async function screenApi(asked: ScreenApiRequest): Promise<unknown> {
  const method = METHODS.find((known) => known === methodName(asked.method));
  if (!method) throw refusal('bad method', 400);
  const path = safePath(asked.path);
  const body = method === 'GET' ? undefined : asked.body;
  const wanted = Number(asked.timeoutMs);
  const timeoutMs = Math.min(wanted > 0 ? wanted : USUAL_WAIT, LONGEST_WAIT);
  const call = (bearer: HeaderValues) =>
    api(method, path, body, { headers: { ...safeHeaders(asked.headers), ...bearer }, timeoutMs });
  try {
    const answer = await (path.startsWith('/api/auth/') ? call({}) : retriedWithBearer(call));
    return method === 'PUT' && /^\/api\/auth\/profile\/?(\?|$)/.test(path) ? withoutToken(answer) : answer;
  } catch (failure) {
    throw withDetail(failure);
  }
}

/**
 * Reads one record. If the path ends in `#id`, the route returns a list, and the record with this id is taken from it.
 * `record` is missing only if the platform itself says that there is none. All other errors are thrown, also if an
 * older platform doesn't have the route.
 */
export async function findRecord({ business, headers, until, ...at }: RecordAddress): Promise<FoundRecord> {
  const path = safePath(at.path);
  const [, id] = path.split('#');
  const read = (bearer: HeaderValues) =>
    api('GET', path, undefined, { headers: { ...safeHeaders(headers), ...bearer }, timeoutMs: RECORD_WAIT });
  try {
    const answer = await withBusiness(business, () => retriedWithBearer(read));
    if (id === undefined) return { record: answer };
    const row = rowIn(answer, decodeURIComponent(id), Number(/[?&]limit=(\d+)/.exec(path)?.[1] ?? Infinity));
    return row && until && !row[until] ? {} : { record: row };
  } catch (failure) {
    const { refusal, message } = failure as PlatformError;
    if ((refusal === 404 && message !== 'Not Found') || refusal === 410) return {};
    throw failure;
  }
}

/**
 * Finds the row with this id. The answer is a list, or contains lists. In a row without `id`, any field may be the id.
 * Throws if the row is missing from a perhaps incomplete list: one page of several, or an answer with an error.
 */
function rowIn(answer: unknown, id: string, limit: number): Fields | undefined {
  const fields = Array.isArray(answer) ? { answer } : (Object(answer) as Fields);
  const lists = Object.values(fields).filter(Array.isArray);
  if (!lists.length) throw new Error('The platform answered no list');
  const rows = asRecords(lists.flat());
  const row = rows.find((one) => ('id' in one ? [one.id] : Object.values(one)).map(String).includes(id));
  const isPart =
    rows.length >= limit ||
    Number(fields.count ?? 0) > rows.length ||
    Object.entries(fields).some(
      ([name, value]) => /^has_more$|^next_|error/.test(name) && String(value || ''),
    );
  if (!row && isPart) throw new Error('The platform answered only a part of the list');
  return row;
}

export async function screenUpload({ path, files, fields, headers }: ScreenUploadRequest): Promise<unknown> {
  const fileParts = (files ?? []).map(({ field, name, type, data }): FormPart => {
    return [field || 'file', { name: cut(name, 240), type, data: safeBytes(data) }];
  });
  const form = [...textEntries(fields), ...fileParts];
  const answer = await request(safePath(path), { method: 'ASK', form, headers: safeHeaders(headers) });
  const data = await readData(answer);
  if (!answer.ok) throw new PlatformError(`upload -> ${answer.status}`, answer.status, data);
  return data;
}

/** Sends one piece of a resumable upload. Fails if no answer comes; a refusal by the platform is returned. */
export async function putChunk({ data, range, ...asked }: ChunkRequest): Promise<ChunkAnswer> {
  const path = safePath(asked.path);
  if (!/^bytes \d+-\d+\/\d+$/.test(range)) throw refusal('bad range', 400);
  const headers = {
    ...safeHeaders(asked.headers),
    'Content-Type': 'application/octet-stream',
    'Content-Range': range,
  };
  return abortable({ timeoutMs: LONGEST_WAIT }, async (signal) => {
    const answer = await request(path, { method: 'PUT', body: safeBytes(data), headers, signal });
    return { status: answer.status, data: parsed(await textOf(answer), {}) };
  });
}

/** Starts a stream and returns at once. The page gets its events, and one last message about its end. */
export function startScreenStream(page: ShellPage, asked: { id: string; path: string }) {
  const id = cut(asked.id, LONGEST_STREAM_ID);
  const path = safePath(asked.path);
  void streams.run(page, id, async ({ signal, tell }) => {
    try {
      await streamSSE(path, (event, data) => tell({ id, event, data }), { signal });
      tell({ id, done: true });
    } catch (failure) {
      tell({ id, done: true, error: signal.aborted ? '' : messageOf(failure) });
    }
  });
  return { id };
}

export function stopScreenStream(page: ShellPage, id: string) {
  streams.stop(page, cut(id, LONGEST_STREAM_ID));
}

/** Opens a page of the platform in the owner's browser. */
export async function openWeb(given: string) {
  const path = String(given || '/');
  const base = apiBase();
  const address = /^\/(?!\/)/.test(path) && URL.canParse(path, base) ? new URL(path, base).href : '';
  if (!isPlatformAddress(address)) throw new Error('bad path');
  await shell.desktop.openAddress(address);
}

/** Saves a file that a page has made. The owner chooses the place; the page only suggests a name. */
export async function saveBytes(name: string, given: Uint8Array): Promise<SaveOutcome> {
  const bytes = safeBytes(given);
  const place = await askWhereToSave(safeFileName(name, 'download'));
  return place ? { saved: true, path: await saveAt(place, bytes) } : { saved: false };
}

/** Removes the new session token that comes after a change of the password. Pages must not get it. */
const withoutToken = (answer: unknown) =>
  answer && typeof answer === 'object' ? { ...answer, token: undefined } : answer;

function safePath(given: unknown): string {
  const path = String(given ?? '');
  const bare = checkedPath(path);
  if (!bare?.startsWith('/api/') || bare.includes('//') || path.length > LONGEST_PATH)
    throw refusal('bad path', 400);
  return path;
}

/** Refuses values that aren't bytes: "[object Object]" would be uploaded instead. */
function safeBytes(given: unknown): Uint8Array {
  const data = given ?? new Uint8Array();
  if (!(data instanceof Uint8Array)) throw refusal('bad data', 400);
  return data;
}

function safeHeaders(headers: HeaderValues | undefined): HeaderValues {
  return Object.fromEntries(headersNamed(HEADERS, headers).map(([name, value]) => [name, cut(value, 200)]));
}

/** The failure with the message and the code from its `detail`, if `detail` is a record. */
function withDetail(failure: unknown): unknown {
  if (!(failure instanceof PlatformError)) return failure;
  const { detail } = Object(failure.data) as { detail?: unknown };
  if (!detail || typeof detail !== 'object') return failure;
  const { message, error, code } = detail as Record<string, unknown>;
  const shaped = refusal(cut(message || error || failure.message, 300), failure.status);
  return code ? Object.assign(shaped, { code: String(code) }) : shaped;
}
