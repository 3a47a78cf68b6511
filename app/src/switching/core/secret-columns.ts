// Hides columns of secrets in a captured application's data: by their headings, or because one cell is a known secret.
import { areNamedSecret, isMadeUp, namesSecret, type Field } from './named-values.ts';
import { isSecretName } from './secret-names.ts';

type Hide = (cell: unknown) => unknown;

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/**
 * A value as text. Of a record or list with a single value, that value's text. Empty for other records and lists, true
 * and false.
 */
export function textOf(value: unknown): string {
  if (typeof value !== 'object' || value === null)
    return typeof value === 'boolean' ? '' : String(value ?? '');
  const [only, ...others] = Object.values(value).filter((one) => one !== null);
  return others.length ? '' : textOf(only);
}

const textsOf = (row: object): Field[] =>
  Object.entries(row).map(([key, own]) => ({ key: Array.isArray(row) ? '' : key, value: textOf(own) }));

const isSecretHead = (head: unknown) =>
  isRecord(head) ? namesSecret(textsOf(head)) : typeof head === 'string' && isSecretName(head);
/** Keys by which a heading says where the values of its column are, as in { title: "Password", field: "c7" }. */
const LEADS_TO = /^(?:data(?:_?index)?|field|name|id|key|prop|accessor(?:_?key)?|mapping|index)$/i;
const keysOf = (head: unknown) =>
  isRecord(head) ? Object.keys(head).flatMap((key) => (LEADS_TO.test(key) ? String(head[key]) : [])) : [];

const MOST_COLUMNS = 200;
const areHeads = (list: unknown): list is unknown[] =>
  Array.isArray(list) && list.length <= MOST_COLUMNS && !list.some(Array.isArray) && list.some(isSecretHead);

/** Makes a function that hides the cells below those headings that name a secret. */
function under(heads: unknown[], hide: Hide) {
  const isSecret = heads.map(isSecretHead);
  const keys = heads.filter(isSecretHead).flatMap(keysOf);
  const isRow = (own: unknown): own is unknown[] => Array.isArray(own) && own.length === heads.length;
  const hideIn = (row: unknown[]) => row.map((cell, at) => (isSecret[at] ? hide(cell) : cell));
  return (rows: unknown): unknown => {
    if (rows === heads || !Array.isArray(rows)) return rows;
    if (rows.every(isRow)) return rows.map(hideIn);
    if (!rows.every(isRecord))
      return isRow(rows) ? rows.map((cell, at) => (isMadeUp(textOf(cell)) ? hideIn(rows)[at] : cell)) : rows;
    // for rows whose cells are in a list of their own, as in { id: 7, cell: ["Orders", "…"] }
    const below = Object.keys(rows[0] ?? {}).find((name) => rows.every((row) => isRow(row[name])));
    const hideOne = ([key, own]: [string, unknown]) => [
      key,
      key === below ? hideIn(own as unknown[]) : keys.includes(key) ? hide(own) : own,
    ];
    return rows.map((row) => Object.fromEntries(Object.entries(row).map(hideOne)));
  };
}

/**
 * Hides the cells of columns whose headings name a secret, as in { columns: ["name", "smtp_pass"], rows: [["Orders",
 * "…"]] }. The headings and the rows may also be in records inside this one.
 */
export function withoutSecretColumns(
  fields: [string, unknown][],
  { isForeign, hide }: { isForeign: boolean; hide: Hide },
): [string, unknown][] {
  const lists = fields.flatMap(([, own]) => (isRecord(own) ? Object.values(own) : [own])).filter(areHeads);
  // in the crawler's own data, a list that contains records describes controls, not headings
  const heads = lists.find((list) => isForeign || !list.some(isRecord));
  if (!heads) return fields;
  const hideCells = under(heads, hide);
  return fields.map(([key, own]) => [
    key,
    isRecord(own)
      ? Object.fromEntries(Object.entries(own).map(([name, below]) => [name, hideCells(below)]))
      : hideCells(own),
  ]);
}

/**
 * Like `withoutSecretColumns`, for a list whose first row has the headings. Doesn't change a list whose rows are names
 * with their values.
 */
export function withoutColumnsBelow(rows: unknown[], hide: Hide): unknown[] {
  const [heads, ...others] = rows;
  const areBelow =
    areHeads(heads) &&
    !isSecretHead(heads[0]) &&
    heads.every((head) => typeof head === 'string' && !isMadeUp(head)) &&
    others.every((row) => Array.isArray(row) && row.length === heads.length);
  if (!areBelow) return rows;
  return [
    heads,
    ...(under(heads, (cell) => (isMadeUp(textOf(cell)) ? hide(cell) : cell))(others) as unknown[]),
  ];
}

const ROW = /<table\b|<tr\b(?:(?!<tr\b|<\/t(?:able|r)\b)[^])*/gi;
const CELL = /(<t[hd]\b[^<>]*>)((?:(?!<t[hd]\b|<\/t[hd]\b)[^])*)/gi;

/** Like `withoutColumnsBelow`, for tables in a text with markup, such as an answer that the page never shows. */
export function withoutColumnsInMarkup(markup: string, hidden: string): string {
  let areSecret: boolean[] = [];
  return markup.replace(ROW, (row: string) => {
    const texts = [...row.matchAll(CELL)].map(([, , inside = '']) => inside.replace(/<[^<>]*>/g, '').trim());
    if (!/<td\b/i.test(row)) areSecret = texts.length > 1 ? texts.map(isSecretName) : [];
    else if (texts.length === areSecret.length && areSecret.includes(true)) {
      let at = 0;
      return row.replace(CELL, (cell: string, tag: string, inside: string) => {
        const text = texts[at]!;
        return areSecret[at++] && isMadeUp(text) ? tag + inside.replace(text, hidden) : cell;
      });
    }
    return row;
  });
}

const DEEPEST = 3;

/** The places of known secrets in a row, such as "cell 2", unless the row itself names them as secrets. */
function placesIn(row: unknown, isKnown: (value: unknown) => boolean, depth = 0): string[] {
  if (typeof row !== 'object' || row === null || depth === DEEPEST) return [];
  const texts = textsOf(row);
  if (!Array.isArray(row) && namesSecret(texts)) return [];
  const isNamed = Array.isArray(row) ? areNamedSecret(texts, { isRow: true, isForeign: true }) : [];
  return Object.entries(row).flatMap(([key, own], at) =>
    isKnown(own) && !isNamed[at] ? key : placesIn(own, isKnown, depth + 1).map((below) => `${key} ${below}`),
  );
}

function withoutPlaces(row: unknown, places: Set<string>, hide: Hide, above = ''): unknown {
  if (typeof row !== 'object' || row === null) return row;
  const cells = Object.entries(row).map(([key, own]): [string, unknown] => {
    const place = above + key;
    return [key, places.has(place) ? hide(own) : withoutPlaces(own, places, hide, `${place} `)];
  });
  return Array.isArray(row) ? cells.map(([, own]) => own) : Object.fromEntries(cells);
}

/**
 * If one row contains a known secret, hides the values in the same place of all rows. The page may have shown only some
 * of the rows, so the other secrets aren't known.
 */
export function withoutSecretPlaces(
  rows: unknown[],
  isKnown: (value: unknown) => boolean,
  hide: Hide,
): unknown[] {
  const places = new Set(rows.flatMap((row) => placesIn(row, isKnown)));
  return places.size ? rows.map((row) => withoutPlaces(row, places, hide)) : rows;
}
