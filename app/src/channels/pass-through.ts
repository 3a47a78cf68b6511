// Most channels only turn a request into one platform call. Each is a row in `pass-through-rows/`; this runs them.
import { ownerSettled } from '../foundation/event-hub.ts';
import { api, PlatformError, type CallOptions } from '../platform/client.ts';
import type { AnswerOf, RequestChannel, SentTo } from '../shared/channels.ts';
import type { Route } from '../shared/platform-path.ts';
import type { Method } from '../shared/records/screen.ts';
import { finderOf, noteListed } from './listed-entries.ts';
import { answer } from './registry.ts';

/** For each channel: from what the page sent to the call that is made. */
export type Rows = { [Channel in RequestChannel]?: Row<Channel> };
type Row<Channel extends RequestChannel> = (...values: SentTo<Channel>) => Call<AnswerOf<Channel>>;

interface Call<Answer> extends Options<Answer> {
  method: Parameters<typeof api>[0];
  path: Route;
  /** Without one no body is sent, which the platform tells from an empty record. */
  body?: object;
}

interface Options<Answer> extends Pick<CallOptions, 'headers' | 'timeoutMs' | 'early' | 'id'> {
  /** The refusals of a platform that lacks the route, and what the page gets instead, marked `unsupported`. */
  older?: { on: readonly MissingRoute[]; answer: NoInfer<Answer> };
  /** Where an entry that this makes is listed, so that it is found there if no answer comes. */
  listedAt?: Route;
  /** The id of what waits no more once the call has gone through. */
  settles?: string;
  /** What follows on this computer once it has. */
  afterwards?(): void;
}

/** The last is for routes whose 404 can also mean that the thing asked for is gone. */
type MissingRoute = 404 | 405 | '404 Not Found';

const withoutBody =
  (method: 'GET' | 'DELETE') =>
  <Answer>(path: Route, options?: Options<Answer>): Call<Answer> => ({ method, path, ...options });
const withBody =
  (method: Exclude<Method, 'GET' | 'DELETE'>) =>
  <Answer>(path: Route, body?: object, options?: Options<Answer>): Call<Answer> => ({
    method,
    path,
    body,
    ...options,
  });

export const GET = withoutBody('GET');
export const DELETE = withoutBody('DELETE');
export const POST = withBody('POST');
export const ASK = withBody('ASK');
export const SET = withBody('SET');
export const PUT = withBody('PUT');
export const PATCH = withBody('PATCH');

export function passThrough(rows: Rows) {
  for (const channel of Object.keys(rows) as RequestChannel[]) serve(channel, rows[channel]);
}

function serve<Channel extends RequestChannel>(channel: Channel, row: Rows[Channel]) {
  if (row) answer(channel, (...values) => make(row(...values)));
}

/** Makes a row's call before the page asks for it. */
export const makeEarly = <Answer>(call: Call<Answer>) => make({ ...call, early: true });

async function make<Answer>({
  method,
  path,
  body,
  older,
  listedAt,
  settles,
  afterwards,
  ...options
}: Call<Answer>): Promise<Answer> {
  try {
    const lookUp = listedAt && finderOf(listedAt, body);
    const answered = await api<Answer>(method, path, body, { ...options, lookUp });
    if (method === 'GET') noteListed(path, answered);
    if (settles) ownerSettled.tell({ id: settles });
    afterwards?.();
    return answered;
  } catch (failure) {
    if (!older || !(failure instanceof PlatformError)) throw failure;
    const { refusal: status, message } = failure;
    if (!older.on.some((refusal) => refusal === status || refusal === `${status} ${message}`)) throw failure;
    return { ...older.answer, unsupported: true };
  }
}
