// Extends ordinary answers, as if the account had much more data.
import type { Call, Reply } from './routes.ts';

/** Query parameters that limit the number of records. */
const pageSizes = ['limit', 'page_size', 'per_page', 'pageSize'];
/** The page size if a call only names an offset. */
const USUAL_PAGE = 50;

/** Answers that stay short in any account: what each agent is doing, workspaces, an agent's last 100 calls. */
const SHORT_ANSWERS =
  /\/(agents\/operations|contracts\/(businesses|workspaces)|voice-flows\/profiles\/[^/]+\/history)$/;
/** The names of lists that stay short in every answer, or that are the same for all owners. */
const SHORT_LISTS =
  /^(allowed_ports|businesses|connectors|models|numbers|packs|plans|platforms|presets|senders|templates|turns|upgrade_offers|voices)$/;

/**
 * Makes lists of records `times` as long, except those that stay short, by adding copies with ids of their own.
 * Requests that read a list in parts get full parts.
 */
export function withLongerLists(
  reply: Reply,
  times: number,
  { path, query }: Pick<Call, 'path' | 'query'>,
): Reply {
  const { body } = reply;
  if (SHORT_ANSWERS.test(path)) return reply;
  if (!body || typeof body !== 'object' || body instanceof Uint8Array) return reply;
  const size =
    Number(pageSizes.map((name) => query.get(name)).find(Boolean)) ||
    (query.has('offset') ? USUAL_PAGE : Infinity);
  const longer = (list: Listed[]) => repeated(list, times).slice(0, size);
  if (Array.isArray(body)) return { ...reply, body: isList(body) ? longer(body) : body };
  const fields = Object.entries(body);
  const lists = fields.flatMap(([name, value]) =>
    isList(value) && !SHORT_LISTS.test(name) ? [[name, longer(value)]] : [],
  );
  const totals = fields.flatMap(([name, value]) =>
    lists.length && /^(total|count)/.test(name) && typeof value === 'number' ? [[name, value * times]] : [],
  );
  return { ...reply, body: { ...body, ...Object.fromEntries([...lists, ...totals]) } };
}

/**
 * The path of the record from which `withLongerLists` has copied the one at this path. The copies exist only in lists,
 * so requests for one get the original.
 */
export const repeatedPath = (path: string) => path.replace(/~\d+(?=\/|$)/g, '');

type Listed = Record<string, unknown>;

/** The field that identifies a record: its own id, or the id of what it is about. */
const keyOf = (one: unknown) => {
  const { id } = Object(one);
  const names = id === undefined ? Object.keys(Object(one)).filter((name) => name.endsWith('_id')) : ['id'];
  return names.find((name) => typeof Object(one)[name] === 'string');
};

const isList = (value: unknown): value is Listed[] =>
  Array.isArray(value) && value.length > 0 && value.every(keyOf);

const repeated = (list: Listed[], times: number) =>
  Array.from({ length: times }, (_, round) =>
    round ? list.map((one) => ({ ...one, [keyOf(one)!]: `${String(one[keyOf(one)!])}~${round}` })) : list,
  ).flat();
