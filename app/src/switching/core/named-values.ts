// Finds secrets whose name is another value beside them, as in { label: "SMTP password", current: "…" }. Looks only at
// a small group of values: one record, one row, one element or a few lines. The group may be data, or a text that
// contains such data as JSON, code, markup, a form or lines.
import { isDistinctive, isNameAlone, isValue, SECRET_NAME, splitJoined } from './secret-names.ts';

/** A value with its key. Values in lists have an empty key. */
export interface Field {
  key: string;
  value: string;
}
/** A value that was found in a text, with its position in the text. */
interface Written extends Field {
  from: number;
  to: number;
}

/** A quote in any form in which a text may contain it: plain, or encoded for markup, JSON or an address. */
export const QUOTE = String.raw`(?:\\*["'\x60]|\\+u002[27]|&(?:quot|apos|#34|#39);|%2[27])`;

const NAMES =
  /(?:^|[_.-])(?:name|id|n|key|k|label|title|caption|field|code|slug|option|setting|property|param(?:eter)?|variable|header)$/i;
const VALUES =
  /(?:^|[_.-])(?:value(?:_sample)?|val|v|current|default|initial|old|new|saved|stored|content|data|text|string)$/i;
/** Keys whose values aren't secrets, even beside a secret's name: they say how something works, looks or is found. */
const DESCRIBES =
  /(?:selector|signature|scope|ref|cls|class(?:es|name)?|ur[il]|href|for|link|src|icon|image|colou?r|type|kind|widget|component|id|target|controls|version|date|time|_at|e-?mail|phone|script|style|sku|ean|barcode|variant|number|order|booking|seats?|customer|price|due|status|pattern|format|owner|assignee|project|category|group)$/i;
const isOneOf = (keys: RegExp, key: string) => keys.test(splitJoined(key));

const MOST_WORDS = 8;
const isShort = (text: string) =>
  text.length < 200 && text.trim().split(/\s+/, MOST_WORDS + 1).length <= MOST_WORDS;
/** Whether the text comes from a key file. Such a text may be secret although it is long. */
const isKeyFile = (text: string) => /^\s*-----BEGIN/.test(text);
const isName = (text: string) => text.length < 80 && isShort(text) && isNameAlone(text);

/** A number as on orders and invoices: "A-1024", "INV-2026-17". */
const RECORD_NUMBER = /^\s*\p{Lu}{1,3}-(?:20\d\d-)?\d{1,6}\s*$/u;

/** Whether a text looks made up, as passwords do, and isn't the number of a record. */
export const isMadeUp = (text: string) =>
  isDistinctive(text) && /\d|[^\p{L}\d_.-]/u.test(text) && !RECORD_NUMBER.test(text);
/** Whether a text is a single word, maybe with a number behind it: "address2" may be the name of a field. */
const isWord = (text: string) => /^[\p{L}_]+\d{0,2}$/u.test(text);

/**
 * Tells for each field of a small group whether another one names it as a secret. `isRow`: a list among lists, such as
 * [["smtp_pass", "…"]]. `isForeign`: data of the captured application, in which the secret may have any key. `isPair`:
 * a record of two values, whose keys may be in any language: { feld: "Passwort", wert: "…" }.
 */
export function areNamedSecret(
  fields: Field[],
  {
    isRow = false,
    isForeign = false,
    isPair = false,
  }: { isRow?: boolean; isForeign?: boolean; isPair?: boolean },
): boolean[] {
  const names = fields.map(({ value }) => isName(value));
  if (!names.includes(true)) return [];
  const isLabelled = isForeign && (isPair || fields.some(({ key }, at) => names[at] && isOneOf(NAMES, key)));
  const isBehindName = (value: string) =>
    (isRow && fields.length === 2) || (isMadeUp(value) && (isRow || !isWord(value)));
  return fields.map(({ key, value }, at) => {
    if (names[at] || !isValue(value) || !(isShort(value) || isKeyFile(value))) return false;
    if (!key) return names[at - 1] === true && (isForeign || isRow) && isBehindName(value);
    return (
      isOneOf(VALUES, key) ||
      (isLabelled && !isOneOf(NAMES, key) && !isOneOf(DESCRIBES, key) && isMadeUp(value))
    );
  });
}

/** Whether one of a record's fields is its name. A record without a name belongs to the named record around it. */
export const hasName = (fields: Field[]) =>
  fields.some(({ key, value }) => isOneOf(NAMES, key) && /\D/.test(value));
export const namesSecret = (fields: Field[]) =>
  fields.some(({ key, value }) => isOneOf(NAMES, key) && isName(value));

/** Decodes a text from an address or a sent form, where blanks and special characters are encoded: "SMTP+password". */
const sent = (text: string) => {
  try {
    return decodeURIComponent(text.replace(/\+/g, ' '));
  } catch {
    return text; // the text was cut in the middle of an encoded letter
  }
};

/** How many characters before and after a secret's name are searched for its value. */
const FARTHEST = 1000;
const DEEPEST = 8;
/** Like `FARTHEST`, but for forms, whose fields are short. */
const NEAR = 400;

/** The place after the innermost bracket or tag that is still open at `index`. Arrows such as "=>" are no tags. */
function beginningAround(text: string, index: number): number {
  for (let at = index - 1, depth = 0; at >= 0 && at > index - FARTHEST; at--) {
    const sign = text[at]!;
    const encoded = sign === '%' ? /^%[57][bd]/i.exec(text.slice(at, at + 3))?.[0] : undefined;
    if (
      '}])'.includes(sign) ||
      /d$/i.test(encoded ?? '') ||
      (sign === '>' && !/[=-]/.test(text[at - 1] ?? ''))
    )
      depth++;
    else if (('{[(<'.includes(sign) || encoded) && depth-- === 0) return at + (encoded ?? sign).length;
  }
  return -1;
}

const BRACKETS = /([{[(<]|%[57]b)|[}\])]|%[57]d|(?<![=-])>/gi;
/** A text in quotes. The closing quote may be missing, since the whole text may have been cut. */
const QUOTED = new RegExp(String.raw`(${QUOTE})((?:(?!(?<!\\)\1)[^\n])*)(?:\1|$)`, 'gi');
const IS = String.raw`\]?\s*(?:=>|=&gt;|[:=]|%3[ad])\s*`;
const IS_KEY = new RegExp(`${IS}(\\d{4,}\\b)?`, 'iy');
const KEY_BEFORE = new RegExp(String.raw`([\p{L}\d_.$-]+)${IS}(?:\w+\(\d+\)\s*)?$`, 'iu');

/** The quoted values in the same brackets or tag as `index`, but not those of inner records with a name. */
function inBrackets(text: string, index: number): Written[] {
  const start = beginningAround(text, index);
  if (start < 0) return [];
  const part = text.slice(start, index + FARTHEST);
  const groups: { key: string; fields: Written[] }[] = [{ key: '', fields: [] }];
  let end = 0;
  let key = '';

  function leave() {
    const { key: own, fields } = groups.pop()!;
    const above = groups.at(-1);
    if (above && !hasName(fields))
      above.fields.push(...fields.map((one) => ({ ...one, key: one.key || own })));
    return above ? [] : fields;
  }

  for (const { 0: whole, index: at, 1: quote = '', 2: written = '' } of part.matchAll(QUOTED)) {
    const between = part.slice(end, at);
    for (const [, isOpening] of between.matchAll(BRACKETS)) {
      if (isOpening && groups.length === DEEPEST) return [];
      if (isOpening) groups.push({ key, fields: [] });
      else if (groups.length === 1) return leave();
      else leave();
      key = '';
    }
    end = at + whole.length;
    IS_KEY.lastIndex = end;
    const { 0: is, 1: number } = IS_KEY.exec(part) ?? [];
    const value = quote.startsWith('%') ? sent(written) : written;
    const own = is ? value : key || (KEY_BEFORE.exec(between.slice(-80))?.[1] ?? '');
    const to = start + (is ? end + is.length : at + quote.length + written.length);
    if (!is || number)
      groups
        .at(-1)!
        .fields.push({ key: own, value: number ?? value, from: to - (number ?? written).length, to });
    key = is ? value : '';
  }
  while (groups.length > 1) leave();
  return leave();
}

const ELEMENT = /<(\\?\/)?([\w:.-]+)([^<>]*)>([^<]*)/g;

/** Elements that, one after the other, are the entries of a list and not a label with its value. */
const ENTRY = /^(?:li|th|dt|option)$/i;
const DRAWING = /^(?:b|strong|font|span|i|em|u|small|textarea)$/i;
const PAGE_ELEMENT = /^(?:td|dd|dt|th|div|p|span|li|b|strong|small|font|i|em|u|code|pre|textarea)$/i;

/** The key for an element's text. In data it is the element's name; in a page it is "label", "value" or "other". */
function keyOf(tag: string, isFirst: boolean): string {
  if (!PAGE_ELEMENT.test(tag)) return tag;
  if (isFirst) return 'label';
  return /^(?:td|dd)$/i.test(tag) ? 'value' : 'other';
}

/** Whether a table's row has more than a label and its value, such as a ticket: "Lost password", "Dana", "Open". */
const isInLongRow = (before: string, after: string) =>
  /<\/td>\s*(?:<td\b[^<>]*>\s*)?$/i.test(before) || /^(?:\s*<\/(?!tr)\w+>)+\s*<td\b/i.test(after);
/** Whether the text is one word in small letters: perhaps a password, but no person or product. */
const isSmallWord = (text: string) => /^\s*\p{Ll}+\s*$/u.test(text);

/** The texts of the element at `index` and of those after it, up to the next element of the same kind. */
function inElements(text: string, index: number): Written[] {
  const start = index - /[^<]*$/.exec(text.slice(Math.max(0, index - 100), index))![0].length - 1;
  const fields: Written[] = [];
  let first = '';
  let depth = 0;
  // "&nbsp;" has six characters, so six blanks in its stead keep all places in the text the same
  const part = text.slice(start, start + FARTHEST).replace(/&nbsp;/g, ' '.repeat(6));
  for (const element of part.matchAll(ELEMENT)) {
    const { 0: whole, index: at, 1: isEnd, 2: tag = '', 3: attributes = '', 4: value = '' } = element;
    depth += isEnd ? -1 : /\/\s*$/.test(attributes) ? 0 : 1;
    const isNext = tag === first && (fields.length > 1 || ENTRY.test(tag));
    // the value may be one level further out, as in <td><b>Password</b></td><td>5ecre7</td>
    const least = DRAWING.test(first) ? -1 : 0;
    if (depth < least || (!isEnd && (/^(?:tr|li)$/i.test(tag) ? fields.length > 0 : isNext))) break;
    const to = start + at + whole.length;
    // whether the value follows its label's element, as in <b>Password:</b> 5ecre7
    const isBehind =
      isEnd && fields.length === 1 && /[:：]\s*$/.test(fields[0]!.value + /^\s*[:：]?/.exec(value)![0]);
    if ((isEnd && !isBehind) || !value.trim()) continue;
    const own = isBehind ? value.replace(/^[\s:：]+/, '') : value;
    fields.push({ key: isBehind ? 'other' : keyOf(tag, !first), value: own, from: to - own.length, to });
    first ||= tag;
  }
  const [label, value] = fields;
  const end = value?.to ?? start;
  const isLabel = /[_:：]/.test(label?.value ?? '');
  if (isLabel || !isInLongRow(text.slice(Math.max(0, start - NEAR), start), text.slice(end, end + NEAR)))
    return fields;
  return fields.map((one) =>
    one.key === 'value' && !isSmallWord(one.value) ? { ...one, key: 'other' } : one,
  );
}

/** A call that adds a field to a form: `form.append('label', 'SMTP password')`. */
const IN_CALLS = new RegExp(
  String.raw`([\w$.]+\.(?:append|set|put|add)\(\s*${QUOTE})([^\s"'\x60]{1,80})${QUOTE}\s*,\s*(${QUOTE})((?:(?!\3)[^\n]){1,200})\3`,
  'gi',
);

/** The values of all calls around `index` that match `IN_CALLS` and add fields to the same form, except sentences. */
function inCalls(text: string, index: number): Written[] {
  const start = Math.max(0, index - NEAR);
  const calls = [...text.slice(start, index + NEAR).matchAll(IN_CALLS)].map(
    ({ 0: whole, index: at, 1: call = '', 2: key = '', 3: quote = '', 4: value = '' }) => {
      const to = start + at + whole.length - quote.length;
      return { call, key, value, from: to - value.length, to };
    },
  );
  const own = calls.find(({ from, to }) => from <= index && index < to);
  return own
    ? calls.filter(({ call, value }) => call === own.call && (!/\s/.test(value) || isName(value)))
    : [];
}

const IN_PARTS = /\bname="([^"\n]*)"\r?\n(?:[^\r\n]+\r?\n)*\r?\n([^\r\n]*)/g;
const IN_QUERY = /([^&=]+)=([^&]*)/g;

/** The form's fields whose names begin like the one at `index`, such as "options[2][name]" and "options[2][value]". */
function inForm(text: string, index: number): Written[] {
  const isInParts = text.startsWith('--');
  const before = text.slice(Math.max(0, index - NEAR), index);
  const start = isInParts ? Math.max(0, index - FARTHEST) : index - /[^\s"'<>?]*$/.exec(before)![0].length;
  const all = text.slice(start, index + (isInParts ? FARTHEST : NEAR));
  const form = isInParts ? all : /^[^\s"'<>]*/.exec(all)![0];
  const fields = [...form.matchAll(isInParts ? IN_PARTS : IN_QUERY)].map(
    ({ 0: whole, index: at, 1: name = '', 2: value = '' }) => {
      const key = /[^[\].]*(?=\]?$)/.exec(sent(name))![0];
      const group = sent(name).slice(0, -key.length - 1);
      const to = start + at + whole.length;
      return { group, key, value: sent(value), from: to - value.length, to };
    },
  );
  const own = fields.find(({ from, to }) => from <= index && index < to);
  return own ? fields.filter(({ group }) => group === own.group) : [];
}

const LINE = /^(\s*-\s)?\s*["']?([\p{L}\d_. -]{1,60})["']?\s*[:=]\s*["']?(.*?)["']?[,;]?\s*$/u;

/** The values in lines of "key: value" around `index`, up to an empty line, another kind of line or the next "- ". */
function inLines(text: string, index: number): Written[] {
  const before = /[^\n]*$/.exec(text.slice(Math.max(0, index - 100), index))![0];
  if (/^[^\n]*[;{(]/.test(before + text.slice(index, index + 100))) return []; // the line contains code
  const start = Math.max(0, index - FARTHEST);
  let fields: Written[] = [];
  let at = start;
  for (const line of text.slice(start, index + FARTHEST).split('\n')) {
    const [, dash, key = '', value = ''] = LINE.exec(line) ?? [];
    if (dash || !key) {
      if (at > index) break;
      fields = [];
    }
    const from = at + line.lastIndexOf(value);
    if (key) fields.push({ key: key.trim(), value, from, to: from + value.length });
    at += line.length + 1;
  }
  return fields;
}

/** A text that ends right before the first value of a list within a list. */
const IN_LIST = /(?:\[|\]\s*,)\s*\[[^[\]']*$/;

/**
 * A secret's name at the end of a value: before a quote, an element, another field or a new line. It may be in
 * brackets, as in "{$SMTP_PASS}".
 */
const EACH_NAME = new RegExp(
  String.raw`(?:${SECRET_NAME}|authorization|cookie)[^"'\x60<>&%\\{}:=\n]{0,40}(?:[:：] ?|(?:\}|%7d){1,2})?(?=(${QUOTE})(?!\]?\s*[:=])|(?:\s|&nbsp;)*(<)|&|\s*[\r\n]|$)`,
  'giu',
);

/** What a name in brackets has before the word for a secret: "{$SMTP_". */
const IN_BRACKETS = /(?:[{$]|%7b|%24)*[\w. -]*$/i;

/** The positions of all secrets in a text that stand beside their names. */
export function namedValues(text: string): { from: number; to: number }[] {
  const found = new Map<number, Written>();
  for (const { 0: name, index, 1: isQuoted, 2: isElement } of text.matchAll(EACH_NAME)) {
    const [before] = /[^"'`<>&;:=\n\\]*$/.exec(text.slice(Math.max(0, index - 80), index))!;
    if (!isName(sent(before + name))) continue;
    const opening = /(?:\}|%7d)$/i.test(name) ? IN_BRACKETS.exec(before)![0] : '';
    const start = index - opening.length;
    const readers = isQuoted ? [inCalls, inBrackets, inLines] : isElement ? [inElements] : [inForm, inLines];
    for (const read of readers) {
      const fields = read(text, start);
      const first = fields[0]?.from ?? 0;
      const isRow = IN_LIST.test(text.slice(Math.max(0, first - 20), first));
      const areSecret = areNamedSecret(fields, { isRow, isForeign: true });
      for (const [at, field] of fields.entries()) if (areSecret[at]) found.set(field.from, field);
      if (fields.length > 1) break;
    }
  }
  return [...found.values()].sort((one, other) => one.from - other.from);
}
