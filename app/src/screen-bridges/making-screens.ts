/** Requests of the screens that make things, with files, uploads and streams. Only for routes of `making-routes.ts`. */
import { api, apiDataUrl, PlatformError, readData, textOf } from '../platform/client.ts';
import { readEvents, type StreamRules } from '../platform/event-stream.ts';
import type { FormPart } from '../platform/request-body.ts';
import { request, type RequestOptions } from '../platform/request.ts';
import { cut } from '../shared/cut.ts';
import { parsed } from '../shared/json-text.ts';
import type {
  FileAnswer,
  FormFields,
  HeaderValues,
  MadeFile,
  Method,
  PickedFile,
  SavedFiles,
  StreamOutcome,
} from '../shared/records/screen.ts';
import { isWebAddress } from '../shared/web-address.ts';
import { shell, type ShellPage } from '../shell/index.ts';
import { allowedMethod, cleanHeaders } from './making-routes.ts';
import { fetchBytes } from './private-media.ts';
import { relayedStreams } from './relayed-streams.ts';
import { answerHeaders, methodName, refusal, textEntries } from './request-rules.ts';
import { askWhereToSave, safeFileName, saveAt, saveInFolder } from './saved-files.ts';

/** The time limit for plain calls. Streams and files have no time limit, since they may take long. */
const CALL_WAIT = 120_000;
const LARGEST_UPLOAD = 60 * 1024 * 1024;
const LARGEST_SAVED = 1024 * 1024 * 1024;
const STREAM_RULES: StreamRules = {
  longestLine: 4 * 1024 * 1024,
  tooLarge: 'stream event too large',
  keepsUnended: true,
};

const streams = relayedStreams('create:stream');

/** `body` is null for a request without a body. */
type Call = [method: Method, path: string, body: unknown, headers: HeaderValues];

export async function makingCall(...call: Call): Promise<unknown> {
  const { method, path, json, headers } = checked(call);
  return api(method, path, json, { headers, timeoutMs: CALL_WAIT });
}

export async function makingBinary(...call: Call): Promise<FileAnswer> {
  const { path, ...options } = checked(call);
  const answer = await requestOk(path, options, `${options.method} ${path}`);
  return {
    bytes: new Uint8Array(await answer.arrayBuffer()),
    type: answer.headers.get('content-type') || 'application/octet-stream',
    headers: answerHeaders(['x-voice-credits', 'content-disposition'], answer),
  };
}

export async function makingUpload(
  path: string,
  file: PickedFile,
  fields: FormFields,
  headers: HeaderValues,
  fieldName: string,
  wanted: Method,
): Promise<unknown> {
  const method = allowedMethod(wanted, path);
  const data = file?.bytes;
  if (!(data instanceof Uint8Array) || !data.length || data.length > LARGEST_UPLOAD)
    throw new Error('file too large or empty');
  const form: FormPart[] = [
    [
      /^[a-z_]{1,30}$/.test(fieldName) ? fieldName : 'file',
      { data, type: file.type, name: cut(file.name, 200) },
    ],
    ...textEntries(fields).map(([name, value]): FormPart => [cut(name, 60), cut(value, 4000)]),
  ];
  const answer = await requestOk(path, { method, form, headers: cleanHeaders(headers) }, `upload ${path}`);
  return parsed(await textOf(answer), {});
}

/** Saves a file and returns its path. The path is empty if the owner cancelled, and then nothing was requested. */
export async function saveMadeFile(path: string, filename: string, body: unknown): Promise<string> {
  const json = body ?? undefined;
  const method = allowedMethod(json === undefined ? 'GET' : 'ASK', path);
  const place = await askWhereToSave(safeFileName(filename, 'download'));
  if (!place) return '';
  const answer = await requestOk(path, { method, json }, 'download');
  return saveAt(place, new Uint8Array(await answer.arrayBuffer()));
}

/**
 * Downloads files from their full addresses and saves them. The owner chooses a place for one file, or a folder for
 * several, in which no existing file is replaced. Null if the owner cancelled.
 */
export async function saveMadeFiles(files: MadeFile[]): Promise<SavedFiles | null> {
  if (!files.every(({ address }) => isWebAddress(address))) throw refusal('not a web address', 400);
  const named = files.map(({ address, name }) => ({ address, name: safeFileName(name, 'download') }));
  const [only] = named.length === 1 ? named : [];
  const place = await (only ? askWhereToSave(only.name) : shell.desktop.dialogs.folder());
  if (!place) return null;
  let saved = 0;
  for (const { address, name } of named) {
    const fetched = await fetchBytes(address, LARGEST_SAVED);
    if (fetched.status !== 'ok') continue;
    const write = only ? saveAt(place, fetched.body) : saveInFolder(place, name, fetched.body);
    // files that can't be written count as failed, like those that can't be loaded
    if (await write.catch(() => '')) saved++;
  }
  return { saved, failed: named.length - saved };
}

/** The picture as a data address; empty if the platform refuses it. Fails if the platform doesn't answer. */
export async function makingPicture(path: string, mime: string): Promise<string> {
  allowedMethod('GET', path);
  return apiDataUrl(path, /^image\/[a-z+.-]+$/.test(mime) ? mime : 'image/png');
}

/** Runs a stream. Resolves after the last event. Doesn't fail if the page has stopped the stream. */
export async function makingStream(page: ShellPage, streamId: string, ...call: Call): Promise<StreamOutcome> {
  const id = String(streamId);
  const { method, path, json, headers } = checked(call, 'POST');
  const options = {
    method,
    json: method === 'GET' ? undefined : (json ?? {}),
    headers: { ...headers, Accept: 'text/event-stream' },
  };
  return streams.run(page, id, async ({ signal, tell }): Promise<StreamOutcome> => {
    try {
      const answer = await requestOk(path, { ...options, signal }, `${method} ${path}`);
      if (answer.headers.get('content-type')?.includes('event-stream')) {
        await readEvents(answer, STREAM_RULES, (name, text) => tell(id, name, parsed(text, text)));
        return { ok: true };
      }
      const data = await readData(answer);
      tell(id, 'result', data);
      return { ok: true, plain: true, data };
    } catch (failure) {
      if (signal.aborted) return { ok: false, cancelled: true };
      throw failure;
    }
  });
}

export function stopMakingStream(page: ShellPage, streamId: string) {
  streams.stop(page, String(streamId));
}

function checked([wanted, path, body, headers]: Call, usual: Method = 'GET') {
  const method = allowedMethod(methodName(wanted, usual), path);
  const json = method === 'GET' ? undefined : (body ?? undefined);
  return { method, path, json, headers: cleanHeaders(headers) };
}

/** Makes a request. Throws if the status isn't OK, with the platform's message, or else with `label` and the status. */
async function requestOk(path: string, options: RequestOptions, label: string): Promise<Response> {
  const answer = await request(path, options);
  if (answer.ok) return answer;
  const data: unknown = await answer.json().catch(() => ({}));
  const { detail, error } = Object(data) as Record<string, unknown>;
  const { code, message } = Object(detail) as Record<string, unknown>;
  throw new PlatformError(
    String(code || message || error || `${label} -> ${answer.status}`),
    answer.status,
    data,
  );
}
