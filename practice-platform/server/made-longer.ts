// The ordinary answer of a much larger account.
import type { Reply } from './routes.ts';

/** How many records a call asks for at once. */
const pageSizes = ['limit', 'page_size', 'per_page', 'pageSize'];
/** Where it only says from which on. */
const USUAL_PAGE = 50;

/** An account of any size has few of them, or the platform has the same for everybody. */
const FEW =
  /^(allowed_ports|businesses|connectors|models|numbers|packs|plans|platforms|presets|senders|templates|turns|upgrade_offers|voices)$/;

/** Every list of records is `times` as long, each with an id of its own. Who reads in pages gets a full one. */
export function madeLonger(reply: Reply, times: number, query: URLSearchParams): Reply {
  const { body } = reply;
  if (!body || typeof body !== 'object' || body instanceof Uint8Array) return reply;
  const size =
    Number(pageSizes.map((name) => query.get(name)).find(Boolean)) ||
    (query.has('offset') ? USUAL_PAGE : Infinity);
  const longer = (list: Listed[]) => repeated(list, times).slice(0, size);
  if (Array.isArray(body)) return { ...reply, body: isList(body) ? longer(body) : body };
  const fields = Object.entries(body);
  const lists = fields.flatMap(([name, value]) =>
    isList(value) && !FEW.test(name) ? [[name, longer(value)]] : [],
  );
  const totals = fields.flatMap(([name, value]) =>
    lists.length && /^(total|count)/.test(name) && typeof value === 'number' ? [[name, value * times]] : [],
  );
  return { ...reply, body: { ...body, ...Object.fromEntries([...lists, ...totals]) } };
}

/** A record that was only added is answered for like the one that it repeats. */
export const repeatedPath = (path: string) => path.replace(/~\d+(?=\/|$)/g, '');

type Listed = Record<string, unknown>;

/** What tells a record from the next: its own id, or that of what it is about. */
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
