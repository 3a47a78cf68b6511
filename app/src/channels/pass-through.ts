// Runs channels that only make one platform request. Each such channel is a row in `pass-through-rows/`.
import { ownerSettled } from '../foundation/event-hub.ts';
import { api, PlatformError, type CallOptions } from '../platform/client.ts';
import type { AnswerOf, RequestChannel, SentTo } from '../shared/channels.ts';
import type { Route } from '../shared/platform-path.ts';
import type { Method } from '../shared/records/screen.ts';
import { finderOf, noteListed } from './listed-entries.ts';
import { answer } from './registry.ts';

/** For each channel, a function that turns the page's values into a platform request. */
export type Rows = { [Channel in RequestChannel]?: Row<Channel> };
type Row<Channel extends RequestChannel> = (...values: SentTo<Channel>) => Call<AnswerOf<Channel>>;

interface Call<Answer> extends Options<Answer> {
  method: Parameters<typeof api>[0];
  path: Route;
  /** The request's body. If missing, none is sent, which isn't the same as `{}` for the platform. */
  body?: object;
}

interface Options<Answer> extends Pick<CallOptions, 'headers' | 'timeoutMs' | 'early' | 'id'> {
  /** If an older platform lacks the route and refuses as `on` says, the page gets `answer`, marked as `unsupported`. */
  older?: { on: readonly MissingRoute[]; answer: NoInfer<Answer> };
  /** The path of the list that will contain the new entry. If no answer comes, this list tells whether it was made. */
  listedAt?: Route;
  /** The id of the approval, or of the agent's request for an outside account, that this call settles. */
  settles?: string;
  /** Runs after the call has succeeded. */
  afterwards?(): void;
}

/**
 * How a platform refuses a request if it lacks the route. 404 stands for every 404. If the route's 404 can also mean
 * that a record is gone, use '404 Not Found', which stands only for a 404 with the text "Not Found".
 */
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

/** Sends a request that a page is about to ask for, see `early-answers.ts`. */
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
