// Hides passwords, keys and tokens in everything that the app sends to the platform about a capture.
import { parsed } from '../../shared/json-text.ts';
import { jsonIn, replaceTexts } from './json-in-code.ts';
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

/** A name that consists of joined words, as in programs: "ordersList2Title". */
const JOINED_WORDS = /^(?:(?:^|[A-Z]|[\W_])[a-z]{2,}|V?\d|[\W_])+$/;

/** Whether a text looks random: digits, small letters and capitals alternate more than in words, names and dates. */
export const isRandom = (text: string) =>
  /\d/.test(text) &&
  !JOINED_WORDS.test(text) &&
  (text.match(/[a-z](?=[A-Z])|[a-zA-Z](?=\d)|\d(?=[a-zA-Z])/g) ?? []).length > 3;

/**
 * Names of pictures, documents and recordings, which may look random but aren't secrets. The endings of calendars and
 * feeds are missing: anybody who knows such an address can read what it contains.
 */
const FILE_NAME =
  /\.(?:jpe?g|png|gif|webp|avif|heic|svg|ico|pdf|docx?|xlsx?|pptx?|zip|mp[34]|m4[av]|mov|webm|wav|ogg)$/i;

/** Whether a value looks like a random key. */
const isKey = (value: string) => /^[\w+/=.~-]{16,}$/.test(value) && isRandom(value) && !FILE_NAME.test(value);
const isKeyValue = (key: string, value: unknown) =>
  (/key$/i.test(key) || isKeyName(key)) && typeof value === 'string' && isKey(value);

/** A secret in the query of an address. Inside a text, "&" and quotes may be encoded as in HTML or JSON. */
const IN_QUERY =
  /((?:\?|&(?:amp;|#38;)?|\\u0026)(?:token|access_token|refresh_token|id_token|code|key|api_key|password|secret|session)=)[^&#\s"'<>\\]*/gi;
/** The random part in the address of a feed or calendar: a secret, since the address is enough to read it. */
const IN_FEED =
  /(\/(?:rss|atom|feeds?|i?cal|calendar|ics)\/(?:[^\s"'<>/?#]+\/){0,2}(?:private-)?)[\da-f]{16,}/gi;
/** A password in an address, as in "smtp://till:word@mail.example". */
const IN_ADDRESS = /(:(?:\\*\/){2}[^\s:/?#@"'<>\\]{0,200}:)[^\s/?#@"'<>\\]+(?=@)/g;
const CREDENTIALS = /(bearer\s+|authorization.{1,16}?basic\s+)[\w.~+/=-]+/gi;
const ANY_NAME = new RegExp(`${SECRET_NAME}|authorization`, 'iu');
/** What may be between a field's name and its value: "=", ":", quotes and brackets, also in encoded form. */
const IS =
  String.raw`(?:\]|%5d)?(?:\[\]|%5b%5d)?${QUOTE}?` +
  String.raw`(?:;s:\d+:|(?:\]?(?<=[\]'";])\s*=(?:>|&gt;)|\s*(?:[:：=]{1,3}|%(?:25)?3[ad]))\s*(?:\w+\(\d+\)\s*)?)`;
const NAME = SECRET_NAME + IS;
const BARE = String.raw`(?!\[redacted\]|[[{])[^\s"'\\&,;<>}]+`;

/**
 * A field such as "password": "value", up to the closing quote. The quote before the value must be an opening one: a
 * text such as "Password:" may end in a quote too.
 */
const QUOTED_FIELD = new RegExp(
  String.raw`(${NAME}(${QUOTE}))(?<!\2[?&]?[/#]{0,2}[\w\p{L}](?:(?!\2)[^"'\x60\n]){0,80}\2)(?!\s)(?:(?!(?<!\\)\2)[^\n])+`,
  'giu',
);
/** A field without quotes, such as "password=value" in a form that was sent. */
const BARE_FIELD = new RegExp(`(${NAME})${BARE}`, 'giu');
/** A field whose value is the rest of its line, as in files with settings: "DB_PASSWORD=two words". */
const IN_LINE = new RegExp(
  String.raw`((?:^|\n)[ \t]*[\w.[\]-]{0,80}${SECRET_NAME}[ \t]*=[ \t]*)(?![^\n]*(?:[;{}<>()"'\\]|&[\w.%[\]-]+=))[^\s][^\n]*`,
  'giu',
);
/** A field without quotes in code. More code may follow its name, so only numbers and values as in "?key=…" count. */
const BARE_FIELD_IN_CODE = new RegExp(
  String.raw`(${NAME})(?:(?=\d)|(?<=(?:["'\x60?&]|&(?:amp|#0?38);|\\u0026)[\w-]*=))${BARE}`,
  'giu',
);
/**
 * The value in `define('DB_PASSWORD', '…')`, `setPassword('…')`, `createNonceMiddleware('…')` and `password !== '…'`, but
 * no name, sentence or address.
 */
const IN_PAIR = new RegExp(
  String.raw`((?:${SECRET_NAME}(?:${QUOTE}\s*,|\(|\s*!==?)|(?:nonce|[cx]srf)\w{1,40}\()\s*(${QUOTE}))(?![/#.]|https?:|[\p{L}_]+\d{0,2}\2)` +
    String.raw`(?=(?:(?!\2)\S){0,200}\d)(?=(?:(?!\2)\S){0,200}\p{L})(?:(?!\2)\S){5,200}(?=\2)`,
  'giu',
);
/** A value written into a field or compared with it: `$('#smtp_pass').val('…')`, `form.password.value = '…'`. */
const IN_FIELD = new RegExp(
  String.raw`(${SECRET_NAME}["'\])\s]{0,6}\.\s*(?:value\s*={1,3}|(?:val|set(?:Raw)?Value)\s*\()\s*(${QUOTE}))((?:(?!(?<!\\)\2)[^\n])+)`,
  'giu',
);
/** The first value in a record or list named like a secret: {"smtp_pass":{"type":"text","value":"…"}}. */
const IN_RECORD = new RegExp(
  String.raw`(${NAME}(?:\[\s*|\{[^}\n]{0,200}?(?<![\p{L}\d])(?:value|val|current|default|saved|stored|string)${QUOTE}?\s*[:=]>?\s*)(${QUOTE}))((?:(?!(?<!\\)\2)[^\n])+)`,
  'giu',
);
const PRIVATE_KEY = /(-----BEGIN [A-Z ]*PRIVATE KEY[A-Z ]*-----)(?:(?!-----END)[^"'<>])+/g;
/** The value in "Your password is 5ecre7" or "Password for the till: 5ecre7". It must have letters and digits. */
const IN_SENTENCE = new RegExp(
  String.raw`(${SECRET_NAME}(?:\s[^\n:：="'<>]{1,30}?)?\s*(?:(?<!\p{L})(?:is|${spacedWords('is')})(?!\p{L})|[:：](?!\d\d\b)|[–—]|${joinedWords('is')})\s*:?\s*${QUOTE}?)` +
    String.raw`(?=\S{0,200}\d)(?=\S{0,200}\p{L})[^\s"'<>]{4,}[\p{L}\d]`,
  'giu',
);
/** The secrets in a text whose names are in the same text, as in "Password: …". */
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
/** The text of an XML element named like a secret. `IN_PART` finds the same in a multipart form. */
const IN_ELEMENT = new RegExp(
  String.raw`(<[\w:.-]{0,80}${SECRET_NAME}(?:\s[^<>]*)?>\s*(?:<(?:\w+:)?(?:value|string|text)>\s*)?(?:<!\[CDATA\[)?)[^<\s][^<]*`,
  'giu',
);
const IN_PART = new RegExp(String.raw`(\bname="[^"\n]{0,80}${SECRET_NAME}\]?"\r?\n\r?\n)[^\r\n]+`, 'giu');
const KEY_FIELD = new RegExp(String.raw`(${KEY_NAME}${IS}${QUOTE}?)([\w+/=.~-]{16,})`, 'giu');
const MAP_IN_SCRIPT = /(sourceMappingURL=data:[^,\s]*,)[^\s"'*\\]+/g;

/** An input or meta tag. The tag may end without ">", because only the beginning of a long text is recorded. */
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

/** A word for a secret at the end of an attribute's value, the rest of the tag, and the text after it. */
const MARKED = new RegExp(String.raw`(${SECRET_NAME})(?=\s|\\*["']|&quot;)[^<>]{0,1000}>([^<]+)`, 'giu');
/** Elements whose text names a secret or leads to its settings, but doesn't contain it. */
const NAMING = /^<(?:a|button|label|legend|th|dt|h\d|option|summary|script|style|title)\b/i;
const SAYS_WHAT =
  /\s(class|id|name|key|headers|aria-label|data-[\w-]+)\s*=\s*(?:\\*["']|&quot;)?(?:[^"'=<>{]*\s)?([^"'=<>{\s]*)$/i;

/** Hides secrets that are named by another value beside them, as in { label: "SMTP password", current: "…" }. */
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

/** Hides the texts of elements whose class or name stands for a secret, even of hidden elements. */
const withoutMarkedTexts = (markup: string, isSecret = isValue) =>
  markup.replace(MARKED, (whole: string, end: string, text: string, at: number) => {
    const before = markup.slice(Math.max(0, at - 1000), at);
    const tag = before.slice(before.lastIndexOf('<'));
    const [, attribute = '', beginning = ''] = SAYS_WHAT.exec(tag) ?? [];
    const isCalled = /^(?:class|id)$/i.test(attribute) ? isSecretMark : isSecretName;
    const isMarked = attribute && isCalled(beginning + end) && !NAMING.test(tag) && isSecret(text);
    return isMarked ? whole.slice(0, -text.length) + REDACTED : whole;
  });

/** One way in which a secret may be written: its beginning as plain text, and a pattern for the rest. */
interface Known {
  text: string;
  rest: string;
}

/** The secrets that the captured pages have shown, each with the ways in which it may be written. */
const shown = new Map<string, Known[]>();
let anyShown: RegExp | undefined;

const literal = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
const inMarkup = (text: string) =>
  text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;');
const inJson = (text: string) => JSON.stringify(text).slice(1, -1);

/** The ways in which texts, markup, addresses and programs write the same secret. */
function spellingsOf(text: string): string[] {
  // a page may contain half of a character, which `encodeURIComponent` refuses
  const sent = encodeURIComponent(text.toWellFormed());
  // forms also encode characters that addresses don't, such as "!"
  const inForm = new URLSearchParams({ '': text }).toString().slice(1);
  const written = [text, inMarkup(text), inJson(text), inJson(inMarkup(text))];
  return [...new Set([...written, sent, sent.replace(/%20/g, '+'), inForm])];
}

/**
 * How many of a secret's letters become part of a pattern. Each letter may get a group inside the group before, and a
 * pattern with thousands of nested groups would crash the app.
 */
const MOST_LETTERS = 200;

/** The ways to write a whole secret. For a long secret, the pattern contains only its beginning and its length. */
const wholeOf = (secret: string): Known[] =>
  spellingsOf(secret).map((text) => ({
    text: text.slice(0, MOST_LETTERS),
    rest: text.length > MOST_LETTERS ? `[^]{0,${text.length - MOST_LETTERS}}` : '',
  }));

/** The ways to write a secret, including those in which the secret is cut at the end of a text. */
function waysToWrite(secret: string): Known[] {
  if (isKey(secret)) return [{ text: secret.slice(0, 16), rest: '[\\w+/=.~-]*' }];
  // finds how many letters identify the secret: its beginning may be an ordinary word, as in "Password2024!"
  const letters = [...secret.slice(0, MOST_LETTERS)];
  const least = letters.findIndex((_, at) => at >= 8 && isDistinctive(letters.slice(0, at).join('')));
  if (least < 0) return wholeOf(secret);
  const rest = letters.slice(least).reduceRight((more, letter) => `(?:${literal(letter)}${more})?`, '');
  return [...wholeOf(secret), { text: letters.slice(0, least).join(''), rest: `${rest}$` }];
}

/** A pattern that finds any of the given secrets. Shares equal beginnings, to stay fast for thousands. */
function anyOf(known: Known[]): string {
  const ended = known.filter(({ text }) => !text).map(({ rest }) => rest);
  // tries the pattern that takes the most characters first: "{0,900}" before "{0,20}", and the empty one last
  ended.sort((one, other) => other.localeCompare(one, 'en', { numeric: true }));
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

/** Hides these secrets in all later texts. Returns the ordinary words among them, to hide only in their page's data. */
export function hideEverywhere(secrets: string[]): string[] {
  const before = shown.size;
  for (const secret of secrets)
    if (!shown.has(secret) && (isKey(secret) || isDistinctive(secret)))
      shown.set(secret, waysToWrite(secret));
  if (shown.size > before) anyShown = new RegExp(anyOf([...shown.values()].flat()), 'g');
  return secrets.filter((secret) => !isKey(secret) && !isDistinctive(secret));
}

/** Hides secrets that are ordinary words. Only for data of the page that showed them, to spare all other texts. */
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

const textWithoutSecrets = (given: string, bareField = BARE_FIELD) => {
  const text = anyShown ? given.replace(anyShown, REDACTED) : given;
  return withoutNamedSecrets(text, bareField);
};

const withoutNamedSecrets = (text: string, bareField: RegExp) =>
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

/** What is known about the place of a value in the data. */
interface Place {
  /** Whether the data was made by the captured application, not by the crawler. */
  isForeign: boolean;
  /** The value's key, if the record around it names a secret: "data" in {"name":"smtp_pass","data":{…}}. */
  below?: string;
}

const SECRET = { key: 'name', value: 'password' };

function fieldsWithoutSecrets(value: object, { isForeign, below }: Place): object {
  const fields = withoutSecretColumns(Object.entries(value), { isForeign, hide });
  const texts = fields.map(([key, own]) => ({ key, value: textOf(own) }));
  const isBelow = below !== undefined && !hasName(texts);
  const areSecret = areNamedSecret(isBelow ? [...texts, SECRET] : texts, { isForeign });
  const isAround = isForeign && (isBelow || namesSecret(texts));
  return Object.fromEntries(
    fields.map(([key, own], at) => [
      key,
      areSecret[at] ? REDACTED : withoutSecrets(own, key, { isForeign, ...(isAround && { below: key }) }),
    ]),
  );
}

const isKnownSecret = (value: unknown) =>
  typeof value === 'string' && anyShown !== undefined && value.replace(anyShown, REDACTED) === REDACTED;

function listWithoutSecrets(list: unknown[], { isForeign, below }: Place, isRow = false): unknown[] {
  const texts = list.map((own) => ({ key: below ?? '', value: textOf(own) }));
  const areSecret = areNamedSecret(below ? [...texts, SECRET] : texts, { isForeign, isRow });
  return list.map((own, at) => {
    if (areSecret[at]) return REDACTED;
    return Array.isArray(own)
      ? listWithoutSecrets(own, { isForeign }, true)
      : withoutSecrets(own, '', { isForeign, below });
  });
}

const IN_JSON = /"(?:[^"\\]|\\.)*(?:"|$)|[[\]{}]/g;

/** The end that is missing in JSON that was cut: the closing quote of the last text, and the closing brackets. */
function missingIn(json: string): string {
  const open: string[] = [];
  for (const [part] of json.matchAll(IN_JSON)) {
    if (/^[[{]/.test(part)) open.unshift(part === '[' ? ']' : '}');
    else if (/^[\]}]/.test(part)) open.shift();
    else if (part.length === 1 || !part.endsWith('"')) open.unshift('"');
  }
  return open.join('');
}

/** Hides secrets in a JSON text, whose end may be cut off. Undefined if the text isn't JSON. */
function jsonWithoutSecrets(text: string): string | undefined {
  if (!/^\s*[[{]\s*["[{\d]/.test(text)) return undefined;
  const missing = missingIn(text);
  try {
    const data = JSON.parse(text + missing) as unknown;
    const safe = JSON.stringify(withoutSecrets(data, '', { isForeign: true }));
    if (safe === JSON.stringify(data)) return text;
    return safe.endsWith(missing) ? safe.slice(0, safe.length - missing.length) : safe;
  } catch {
    return undefined;
  }
}

/** Hides columns of secrets in a text whose lines are a table's rows, with headings such as "user;password". */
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

export function withoutSecrets(value: unknown, key = '', place: Place = { isForeign: false }): unknown {
  if (isSecretKey(key) || isKeyValue(key, value)) return REDACTED;
  if (typeof value === 'string')
    return (
      jsonWithoutSecrets(value) ??
      textWithoutSecrets(withoutMarkedTexts(withoutFieldValues(withoutColumnsInLines(value))))
    );
  const inside = key === 'json' ? { ...place, isForeign: true } : place;
  if (Array.isArray(value)) {
    const rows = inside.isForeign ? withoutSecretPlaces(value, isKnownSecret, hide) : value;
    return listWithoutSecrets(withoutColumnsBelow(rows, hide), inside);
  }
  return typeof value === 'object' && value !== null ? fieldsWithoutSecrets(value, inside) : value;
}

/** The made-up texts in data that `safe`, its copy without secrets, doesn't have any more. */
function hiddenIn(data: unknown, safe: unknown): string[] {
  if (typeof data === 'string') return safe === REDACTED && isMadeUp(data) ? [data] : [];
  const isHidden = typeof safe !== 'object' || safe === null;
  return Object.entries(data ?? {}).flatMap(([key, own]) =>
    hiddenIn(own, isHidden ? safe : (safe as Record<string, unknown>)[key]),
  );
}

const NAMED = /([\w$]{1,60})["'\])]{0,2}\s*[:=]\s*$/;
const MOST_DATA = 500_000;

/** Hides secrets in the records and lists of a program by the same rules as in data. The rest of the program stays. */
function withoutSecretsInData(code: string): string {
  let [rest, end] = ['', 0];
  for (const { from, to } of ANY_NAME.test(code) ? jsonIn(code) : []) {
    const json = code.slice(from, to);
    const key = NAMED.exec(code.slice(Math.max(0, from - 80), from))?.[1] ?? '';
    if (json.length > MOST_DATA || !(isSecretKey(key) || ANY_NAME.test(json))) continue;
    const data = parsed(json);
    const secrets = new Set(hiddenIn(data, withoutSecrets(data, key, { isForeign: true })));
    if (!secrets.size) continue;
    rest += code.slice(end, from) + replaceTexts(json, (text) => (secrets.has(text) ? REDACTED : text));
    end = to;
  }
  return rest + code.slice(end);
}

/** Whether markup in a program contains a made-up text itself, not a place such as "{password}" where one will be. */
const isWritten = (text: string) => isMadeUp(text) && !/[{}]/.test(text);

/** A text in quotes in code. */
const QUOTED_TEXT = /(["'`])(?:(?!\1)[^\\\n]|\\.){0,400}\1/g;

/** Hides the secrets in one of a screen's files. `field` is the file's name. */
export function evidence(field: string, value: unknown): unknown {
  if (typeof value !== 'string') return withoutSecrets(value, '', { isForeign: field === 'state' });
  // scripts and styles are searched with other patterns, since the usual ones would damage the markup in them
  const isCode = field === 'scripts' || field === 'styles';
  if (isCode) {
    const code = withoutSecretsInData(value.replace(MAP_IN_SCRIPT, `$1${REDACTED}`));
    const rest = textWithoutSecrets(withoutMarkedTexts(code, isWritten), BARE_FIELD_IN_CODE);
    if (!ANY_NAME.test(rest)) return rest;
    return rest.replace(QUOTED_TEXT, (text) => text.replace(IN_SENTENCE, `$1${REDACTED}`));
  }
  return withoutSecrets(field === 'html' ? value.replace(/<script\b[^]*?<\/script\s*>/gi, '') : value);
}
