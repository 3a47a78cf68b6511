// Hides passwords, keys and tokens in everything that is sent to the platform.
import { joinedWords, spacedWords } from './page-words.ts';
import { areNamedSecret, hasName, isMadeUp, namedValues, namesSecret, QUOTE } from './named-values.ts';
import {
  isKeyName,
  isSecretKey,
  isSecretMark,
  isSecretName,
  isDistinctive,
  isValue,
  KEY_NAME,
  SECRET_NAME,
} from './secret-names.ts';
import { textOf, withoutColumnsBelow, withoutSecretColumns, withoutSecretPlaces } from './secret-columns.ts';

export const REDACTED = '[redacted]';

/** Words joined as programs do, such as "ordersList2Title". */
const JOINED_WORDS = /^(?:(?:^|[A-Z]|[\W_])[a-z]{2,}|V?\d|[\W_])+$/;

/** Whether letters and digits, or small letters and capitals, alternate as in no word, name or date. */
export const isRandom = (text: string) =>
  /\d/.test(text) &&
  !JOINED_WORDS.test(text) &&
  (text.match(/[a-z](?=[A-Z])|[a-zA-Z](?=\d)|\d(?=[a-zA-Z])/g) ?? []).length > 3;

/**
 * Names of pictures, documents and recordings aren't secrets. Those of calendars and feeds are, because anybody who has
 * the address can read them.
 */
const FILE_NAME =
  /\.(?:jpe?g|png|gif|webp|avif|heic|svg|ico|pdf|docx?|xlsx?|pptx?|zip|mp[34]|m4[av]|mov|webm|wav|ogg)$/i;

/** Whether a value looks like a random key. */
const isKey = (value: string) => /^[\w+/=.~-]{16,}$/.test(value) && isRandom(value) && !FILE_NAME.test(value);
const isKeyValue = (key: string, value: unknown) =>
  (/key$/i.test(key) || isKeyName(key)) && typeof value === 'string' && isKey(value);

/** `&` and quotes may be written as in HTML or JSON inside a text. */
const IN_QUERY =
  /((?:\?|&(?:amp;|#38;)?|\\u0026)(?:token|access_token|refresh_token|id_token|code|key|api_key|password|secret|session)=)[^&#\s"'<>\\]*/gi;
/** The address of a feed can be read without a sign-in, so its random part is a secret. */
const IN_FEED =
  /(\/(?:rss|atom|feeds?|i?cal|calendar|ics)\/(?:[^\s"'<>/?#]+\/){0,2}(?:private-)?)[\da-f]{16,}/gi;
/** A password in an address, as in "smtp://till:word@mail.example". */
const IN_ADDRESS = /(:(?:\\*\/){2}[^\s:/?#@"'<>\\]{0,200}:)[^\s/?#@"'<>\\]+(?=@)/g;
const CREDENTIALS = /(bearer\s+|authorization.{1,16}?basic\s+)[\w.~+/=-]+/gi;
const ANY_NAME = new RegExp(`${SECRET_NAME}|authorization`, 'iu');
/** What may stand between a field's name and its value. Brackets in a name are %5B and %5D in an address. */
const IS =
  String.raw`(?:\]|%5d)?(?:\[\]|%5b%5d)?${QUOTE}?` +
  String.raw`(?:;s:\d+:|(?:\]?(?<=[\]'";])\s*=(?:>|&gt;)|\s*(?:[:：=]{1,3}|%(?:25)?3[ad]))\s*(?:\w+\(\d+\)\s*)?)`;
const NAME = SECRET_NAME + IS;
const BARE = String.raw`(?!\[redacted\]|[[{])[^\s"'\\&,;<>}]+`;

/** "name": "value", up to the closing quote. A quote after a text such as "Password:" may be a closing one. */
const QUOTED_FIELD = new RegExp(
  String.raw`(${NAME}(${QUOTE}))(?<!\2[?&]?[/#]{0,2}[\w\p{L}](?:(?!\2)[^"'\x60\n]){0,80}\2)(?!\s)(?:(?!(?<!\\)\2)[^\n])+`,
  'giu',
);
/** "name=value" of a sent form. */
const BARE_FIELD = new RegExp(`(${NAME})${BARE}`, 'giu');
/** A whole line, as settings write it: "DB_PASSWORD=two words". */
const IN_LINE = new RegExp(
  String.raw`((?:^|\n)[ \t]*[\w.[\]-]{0,80}${SECRET_NAME}[ \t]*=[ \t]*)(?![^\n]*(?:[;{}<>()"'\\]|&[\w.%[\]-]+=))[^\s][^\n]*`,
  'giu',
);
/** In code, a name without quotes is followed by more code, so only numbers and values inside texts count. */
const BARE_FIELD_IN_CODE = new RegExp(String.raw`(${NAME})(?:(?=\d)|(?<=["'\x60?&][\w-]*=))${BARE}`, 'giu');
/**
 * The value in `define('DB_PASSWORD', '…')` and `setPassword('…')`. It is left as it is if it looks like a name, a
 * sentence or an address, since these are rarely secrets.
 */
const IN_PAIR = new RegExp(
  String.raw`(${SECRET_NAME}(?:${QUOTE}\s*,|\()\s*(${QUOTE}))(?![/#.]|https?:|[\p{L}_]+\d{0,2}\2)` +
    String.raw`(?=(?:(?!\2)\S){0,200}\d)(?=(?:(?!\2)\S){0,200}\p{L})(?:(?!\2)\S){5,200}(?=\2)`,
  'giu',
);
/** What a program writes into a field or compares with it, as in `$('#smtp_pass').val('…')` or `form.password.value = '…'`. */
const IN_FIELD = new RegExp(
  String.raw`(${SECRET_NAME}["'\])\s]{0,6}\.\s*(?:value\s*={1,3}|(?:val|set(?:Raw)?Value)\s*\()\s*(${QUOTE}))((?:(?!(?<!\\)\2)[^\n])+)`,
  'giu',
);
/** The first value in a record or list that is called a secret, as in {"smtp_pass":{"type":"text","value":"…"}}. */
const IN_RECORD = new RegExp(
  String.raw`(${NAME}(?:\[\s*|\{[^}\n]{0,200}?(?<![\p{L}\d])(?:value|val|current|default|saved|stored|string)${QUOTE}?\s*[:=]>?\s*)(${QUOTE}))((?:(?!(?<!\\)\2)[^\n])+)`,
  'giu',
);
const PRIVATE_KEY = /(-----BEGIN [A-Z ]*PRIVATE KEY[A-Z ]*-----)(?:(?!-----END)[^"'<>])+/g;
/**
 * In sentences such as "Your password is 5ecre7" or "Password for the till: 5ecre7", only values with letters and digits
 * count.
 */
const IN_SENTENCE = new RegExp(
  String.raw`(${SECRET_NAME}(?:\s[^\n:：="'<>]{1,30}?)?\s*(?:(?<!\p{L})(?:is|${spacedWords('is')})(?!\p{L})|[:：](?!\d\d\b)|[–—]|${joinedWords('is')})\s*:?\s*${QUOTE}?)` +
    String.raw`(?=\S{0,200}\d)(?=\S{0,200}\p{L})[^\s"'<>]{4,}[\p{L}\d]`,
  'giu',
);
/** The secrets that a text names itself, as in "Password: …". */
export const namedIn = (text: string): string[] =>
  text.length > 8
    ? [
        ...[
          IN_ADDRESS,
          ...(ANY_NAME.test(text) ? [QUOTED_FIELD, IN_LINE, BARE_FIELD, IN_PAIR, IN_SENTENCE] : []),
        ].flatMap((field) =>
          [...text.matchAll(field)].map(({ 0: whole, 1: name = '' }) => whole.slice(name.length)),
        ),
        ...(ANY_NAME.test(text) ? namedValues(text) : []).map(({ from, to }) => text.slice(from, to)),
      ]
    : [];
/** The text of an XML element whose name stands for a secret, and the value of such a field in a multipart form. */
const IN_ELEMENT = new RegExp(
  String.raw`(<[\w:.-]{0,80}${SECRET_NAME}(?:\s[^<>]*)?>\s*(?:<(?:\w+:)?(?:value|string|text)>\s*)?(?:<!\[CDATA\[)?)[^<\s][^<]*`,
  'giu',
);
const IN_PART = new RegExp(String.raw`(\bname="[^"\n]{0,80}${SECRET_NAME}\]?"\r?\n\r?\n)[^\r\n]+`, 'giu');
const KEY_FIELD = new RegExp(String.raw`(${KEY_NAME}${IS}${QUOTE}?)([\w+/=.~-]{16,})`, 'giu');
const MAP_IN_SCRIPT = /(sourceMappingURL=data:[^,\s]*,)[^\s"'*\\]+/g;

/** Also matches tags cut off at the end, because long answers are shortened. */
const TAG = /(?:<|&lt;)(input|meta)\b(?:[^>=]+|=\s*(\\*["']|&quot;)[^]*?(?:\2|$)|=)*/gi;
const ATTRIBUTE = /([^\s"'<>/=\\;]+)(\s*=\s*)(?:(\\*["']|&quot;)[^]*?(?:\3|$)|[^\s>]+)/g;

const withoutFieldValues = (markup: string) =>
  markup.replace(TAG, (tag: string, name: string) =>
    name.toLowerCase() === 'meta' && !ANY_NAME.test(tag)
      ? tag
      : tag.replace(ATTRIBUTE, (whole, attribute: string, equals: string, quote = '"') =>
          /^(?:value|content)$/i.test(attribute) ? attribute + equals + quote + REDACTED + quote : whole,
        ),
  );

/** A class or name that ends like a secret, the rest of its tag, and the text after it. */
const MARKED = new RegExp(String.raw`(${SECRET_NAME})(?=\s|\\*["']|&quot;)[^<>]{0,1000}>([^<]+)`, 'giu');
/** Elements that name a value or link to its settings instead of showing it. */
const NAMING = /^<(?:a|button|label|legend|th|dt|h\d|option|summary|script|style|title)\b/i;
const SAYS_WHAT =
  /\s(class|id|name|key|headers|aria-label|data-[\w-]+)\s*=\s*(?:\\*["']|&quot;)?(?:[^"'=<>{]*\s)?([^"'=<>{\s]*)$/i;

/** Hides values that are named by another one beside them. */
function withoutNamedValues(text: string): string {
  let rest = '';
  let end = 0;
  for (const { from, to } of ANY_NAME.test(text) ? namedValues(text) : []) {
    if (from < end) continue;
    rest += text.slice(end, from) + REDACTED;
    end = to;
  }
  return rest + text.slice(end);
}

/** Hides texts in elements whose class or name stands for a secret, such as hidden rows that fill a form. */
const withoutMarkedTexts = (markup: string) =>
  markup.replace(MARKED, (whole: string, end: string, text: string, at: number) => {
    const before = markup.slice(Math.max(0, at - 1000), at);
    const tag = before.slice(before.lastIndexOf('<'));
    const [, attribute = '', beginning = ''] = SAYS_WHAT.exec(tag) ?? [];
    const isCalled = /^(?:class|id)$/i.test(attribute) ? isSecretMark : isSecretName;
    const isMarked = attribute && isCalled(beginning + end) && !NAMING.test(tag) && isValue(text);
    return isMarked ? whole.slice(0, -text.length) + REDACTED : whole;
  });

/** A text with a pattern for what may follow it. */
interface Known {
  text: string;
  rest: string;
}

/** The secrets that the captured pages have shown, with the ways in which they may be written. */
const shown = new Map<string, Known[]>();
let anyShown: RegExp | undefined;

const literal = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
const inMarkup = (text: string) =>
  text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;');
const inJson = (text: string) => JSON.stringify(text).slice(1, -1);

/** The ways in which texts, markup, addresses and programs write it. */
function spellingsOf(text: string): string[] {
  const sent = encodeURIComponent(text.toWellFormed()); // a page may have half a sign
  const inForm = new URLSearchParams({ '': text }).toString().slice(1); // encodes more, such as "!"
  const written = [text, inMarkup(text), inJson(text), inJson(inMarkup(text))];
  return [...new Set([...written, sent, sent.replace(/%20/g, '+'), inForm])];
}

/** The browser's engine ends the app if a pattern is nested for thousands of letters. */
const MOST_LETTERS = 200;

/** Of a long secret the pattern has only the beginning, and its length. */
const wholeOf = (secret: string): Known[] =>
  spellingsOf(secret).map((text) => ({
    text: text.slice(0, MOST_LETTERS),
    rest: text.length > MOST_LETTERS ? `[^]{0,${text.length - MOST_LETTERS}}` : '',
  }));

/** What finds the secret, also if it is cut at the end of a text. */
function waysToWrite(secret: string): Known[] {
  if (isKey(secret)) return [{ text: secret.slice(0, 16), rest: '[\\w+/=.~-]*' }];
  // the beginning alone may be a word, as in "Password2024!"
  const letters = [...secret.slice(0, MOST_LETTERS)];
  const least = letters.findIndex((_, at) => at >= 8 && isDistinctive(letters.slice(0, at).join('')));
  if (least < 0) return wholeOf(secret);
  const rest = letters.slice(least).reduceRight((more, letter) => `(?:${literal(letter)}${more})?`, '');
  return [...wholeOf(secret), { text: letters.slice(0, least).join(''), rest: `${rest}$` }];
}

/**
 * A pattern for any of these. What they begin with alike is only written once, or thousands of them would take seconds
 * for each text.
 */
function anyOf(known: Known[]): string {
  const ended = known.filter(({ text }) => !text).map(({ rest }) => rest);
  ended.sort((one, other) => other.localeCompare(one, 'en', { numeric: true })); // the longest first
  const groups = new Map<string, Known[]>();
  for (const one of known) if (one.text) groups.set(one.text[0]!, [...(groups.get(one.text[0]!) ?? []), one]);
  const longer = [...groups.values()].map((group) => {
    const { text } = group[0]!;
    let length = 1;
    while (length < text.length && group.every((one) => one.text[length] === text[length])) length++;
    const behind = group.map((one) => ({ ...one, text: one.text.slice(length) }));
    return literal(text.slice(0, length)) + anyOf(behind);
  });
  return `(?:${[...longer, ...new Set(ended)].join('|')})`;
}

/**
 * Hides these secrets in all later texts. Returns those that are ordinary words, which are only hidden on their own
 * page.
 */
export function hideEverywhere(secrets: string[]): string[] {
  const before = shown.size;
  for (const secret of secrets)
    if (!shown.has(secret) && (isKey(secret) || isDistinctive(secret)))
      shown.set(secret, waysToWrite(secret));
  if (shown.size > before) anyShown = new RegExp(anyOf([...shown.values()].flat()), 'g');
  return secrets.filter((secret) => !isKey(secret) && !isDistinctive(secret));
}

/** Hides words in data from the page that showed them as secrets. */
export function withoutWords<Value>(value: Value, words: string[]): Value {
  if (!words.length) return value;
  const any = words.flatMap(wholeOf).map(({ text, rest }) => literal(text) + rest);
  const pattern = new RegExp(`(?<![\\p{L}\\d])(?:${any.join('|')})(?![\\p{L}\\d])`, 'gu');
  const read = (one: unknown): unknown => {
    if (typeof one === 'string') return one.replace(pattern, REDACTED);
    if (Array.isArray(one)) return one.map(read);
    if (typeof one !== 'object' || one === null) return one;
    return Object.fromEntries(Object.entries(one).map(([name, own]) => [name, read(own)]));
  };
  return read(value) as Value;
}

const scrubText = (given: string, bareField = BARE_FIELD) => {
  const text = anyShown ? given.replace(anyShown, REDACTED) : given;
  return scrubNamed(text, bareField);
};

const scrubNamed = (text: string, bareField: RegExp) =>
  [
    ...[IN_QUERY, IN_FEED, IN_ADDRESS, CREDENTIALS, PRIVATE_KEY, IN_ELEMENT, IN_PART, QUOTED_FIELD, IN_PAIR],
    ...(bareField === BARE_FIELD ? [IN_LINE, BARE_FIELD, IN_SENTENCE] : [bareField]),
  ]
    .reduce((rest, secret) => rest.replace(secret, `$1${REDACTED}`), withoutNamedValues(text))
    .replace(IN_FIELD, (whole: string, field: string, _: string, value: string) =>
      (/==/.test(field) ? isMadeUp(value) : isValue(value)) ? field + REDACTED : whole,
    )
    .replace(IN_RECORD, (whole: string, field: string, _: string, value: string) =>
      isMadeUp(value) ? field + REDACTED : whole,
    )
    .replace(KEY_FIELD, (whole: string, name: string, value: string) =>
      isKey(value) ? name + REDACTED : whole,
    );

const hide = (cell: unknown) => (isValue(textOf(cell)) ? REDACTED : cell);

/** What is known of the place of a value. */
interface Place {
  /** The data was made by the captured application, not by the crawler. */
  isForeign: boolean;
  /** The record around it names a secret, and the value stands there under this key. */
  below?: string;
}

const SECRET = { key: 'name', value: 'password' };

function scrubFields(value: object, { isForeign, below }: Place): object {
  const fields = withoutSecretColumns(Object.entries(value), { isForeign, hide });
  const texts = fields.map(([key, own]) => ({ key, value: textOf(own) }));
  const isBelow = below !== undefined && !hasName(texts);
  const areSecret = areNamedSecret(isBelow ? [...texts, SECRET] : texts, { isForeign });
  const isAround = isForeign && (isBelow || namesSecret(texts));
  return Object.fromEntries(
    fields.map(([key, own], at) => [
      key,
      areSecret[at] ? REDACTED : scrub(own, key, { isForeign, ...(isAround && { below: key }) }),
    ]),
  );
}

const isKnownSecret = (value: unknown) =>
  typeof value === 'string' && anyShown !== undefined && value.replace(anyShown, REDACTED) === REDACTED;

function scrubList(list: unknown[], { isForeign, below }: Place, isRow = false): unknown[] {
  const texts = list.map((own) => ({ key: below ?? '', value: textOf(own) }));
  const areSecret = areNamedSecret(below ? [...texts, SECRET] : texts, { isForeign, isRow });
  return list.map((own, at) => {
    if (areSecret[at]) return REDACTED;
    return Array.isArray(own) ? scrubList(own, { isForeign }, true) : scrub(own, '', { isForeign, below });
  });
}

const IN_JSON = /"(?:[^"\\]|\\.)*(?:"|$)|[[\]{}]/g;

/** What is missing at the end of JSON that was cut: the quote of its last text, and its brackets. */
function missingIn(json: string): string {
  const open: string[] = [];
  for (const [part] of json.matchAll(IN_JSON)) {
    if (/^[[{]/.test(part)) open.unshift(part === '[' ? ']' : '}');
    else if (/^[\]}]/.test(part)) open.shift();
    else if (part.length === 1 || !part.endsWith('"')) open.unshift('"');
  }
  return open.join('');
}

/** Data that is written as a text is judged like data, also if it was cut. Undefined if it is no data. */
function scrubJson(text: string): string | undefined {
  if (!/^\s*[[{]\s*["[{\d]/.test(text)) return undefined;
  const missing = missingIn(text);
  try {
    const data = JSON.parse(text + missing) as unknown;
    const safe = JSON.stringify(scrub(data, '', { isForeign: true }));
    if (safe === JSON.stringify(data)) return text;
    return safe.endsWith(missing) ? safe.slice(0, safe.length - missing.length) : safe;
  } catch {
    return undefined;
  }
}

/** Hides columns of secrets in a list written as lines, such as "user;password". The last line may be cut. */
function withoutColumnsInLines(text: string): string {
  const first = /^[^\n]{3,400}(?=\r?\n)/.exec(text)?.[0] ?? '';
  const mark = ['\t', ';', '|', ','].find((one) => first.includes(one));
  if (!mark || !ANY_NAME.test(first)) return text;
  const rows: (string | null)[][] = text.split('\n').map((line) => line.split(mark));
  const last = rows.at(-1)!;
  while (last.length < rows[0]!.length) last.push(null);
  return withoutColumnsBelow(rows, hide)
    .map((row) => (row as typeof last).filter((cell) => cell !== null).join(mark))
    .join('\n');
}

export function scrub(value: unknown, key = '', place: Place = { isForeign: false }): unknown {
  if (isSecretKey(key) || isKeyValue(key, value)) return REDACTED;
  if (typeof value === 'string')
    return (
      scrubJson(value) ?? scrubText(withoutMarkedTexts(withoutFieldValues(withoutColumnsInLines(value))))
    );
  const inside = key === 'json' ? { ...place, isForeign: true } : place;
  if (Array.isArray(value)) {
    const rows = inside.isForeign ? withoutSecretPlaces(value, isKnownSecret, hide) : value;
    return scrubList(withoutColumnsBelow(rows, hide), inside);
  }
  return typeof value === 'object' && value !== null ? scrubFields(value, inside) : value;
}

/** Hides the secrets in a file of a screen. `field` is the file's name. */
export function evidence(field: string, value: unknown): unknown {
  if (typeof value !== 'string') return scrub(value, '', { isForeign: field === 'state' });
  const isCode = field === 'scripts' || field === 'styles'; // code is treated apart, or the markup that it writes would be damaged
  if (isCode) return scrubText(value.replace(MAP_IN_SCRIPT, `$1${REDACTED}`), BARE_FIELD_IN_CODE);
  return scrub(field === 'html' ? value.replace(/<script\b[^]*?<\/script\s*>/gi, '') : value);
}
