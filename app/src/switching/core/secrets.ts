// Hides passwords, keys and tokens in everything that the app sends to the platform about a capture.
import { escapeHtml } from '../../shared/short-text.ts';
import { dataIn, inQuotes, replaceTexts, textIn, TEXT_OR_COMMENT, withLetters } from './data-in-code.ts';
import { REDACTED, withoutShown } from './known-secrets.ts';
import { areNamedSecret, hasName, isMadeUp, namedValues, namesSecret, QUOTE } from './named-values.ts';
import {
  isKey,
  isKeyName,
  isSecretKey,
  isSecretMark,
  isSecretName,
  isValue,
  KEY_NAME,
  NO_SECRET,
  SAYS,
  SAYS_BEHIND,
  SECRET_NAME,
} from './secret-names.ts';
import {
  textOf,
  withoutColumnsBelow,
  withoutColumnsInMarkup,
  withoutSecretColumns,
  withoutSecretPlaces,
} from './secret-columns.ts';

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
  String.raw`(?:;s:\d+:|(?:\]?(?<=[\]'";])\s*=(?:>|&gt;)|(?:(?<=["'])\])?\s*(?:[:：=]{1,3}|%(?:25)?3[ad]))\s*(?:\w+\(\d+\)\s*)?)`;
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
/**
 * A field without quotes in code. Its value may be more code instead of a secret, so only numbers are hidden, and
 * values in an address, as in "?key=…".
 */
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
  String.raw`(${SECRET_NAME}(?!\s(?:${NO_SECRET})(?!\p{L}))(?:\s[^\n:：="'<>]{1,30}?)?\s*(?:${SAYS}|(?<=\s)(?=\S{4,80}\s${SAYS_BEHIND}))\s*:?\s*${QUOTE}?)` +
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

const textWithoutSecrets = (text: string, bareField = BARE_FIELD) =>
  [
    ...[IN_QUERY, IN_FEED, IN_ADDRESS, CREDENTIALS, PRIVATE_KEY, IN_ELEMENT, IN_PART, QUOTED_FIELD, IN_PAIR],
    ...(bareField === BARE_FIELD ? [IN_LINE, BARE_FIELD, IN_SENTENCE] : [bareField]),
  ]
    .reduce((rest, secret) => rest.replace(secret, `$1${REDACTED}`), withoutNamedValues(withoutShown(text)))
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
  const areSecret = areNamedSecret(isBelow ? [...texts, SECRET] : texts, {
    isForeign,
    isPair: fields.length === 2,
  });
  const isAround = isForeign && (isBelow || namesSecret(texts));
  return Object.fromEntries(
    fields.map(([key, own], at) => [
      key,
      areSecret[at] ? REDACTED : withoutSecrets(own, key, { isForeign, ...(isAround && { below: key }) }),
    ]),
  );
}

const isKnownSecret = (value: unknown) => typeof value === 'string' && withoutShown(value) === REDACTED;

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

const isData = (text: string) => /^\s*[[{]\s*["[{\d]/.test(text);

/** Hides secrets in a JSON text, whose end may be cut off. Undefined if the text isn't JSON. */
function jsonWithoutSecrets(text: string): string | undefined {
  if (!isData(text)) return undefined;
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
      textWithoutSecrets(
        withoutMarkedTexts(withoutFieldValues(withoutSecretsInMarkup(withoutColumnsInLines(value)))),
      )
    );
  const inside = key === 'json' ? { ...place, isForeign: true } : place;
  if (Array.isArray(value)) {
    const rows = inside.isForeign ? withoutSecretPlaces(value, isKnownSecret, hide) : value;
    return listWithoutSecrets(withoutColumnsBelow(rows, hide), inside);
  }
  return typeof value === 'object' && value !== null ? fieldsWithoutSecrets(value, inside) : value;
}

/** The texts that were hidden in `safe`, the copy of the data without secrets, each with the text that replaced it. */
function hiddenIn(data: unknown, safe: unknown): [text: string, instead: string][] {
  if (typeof data === 'string') {
    const isHidden = safe === REDACTED ? isMadeUp(data) : safe !== data && isData(data);
    return isHidden ? [[data, String(safe)]] : [];
  }
  const isRecord = typeof safe === 'object' && safe !== null;
  return Object.entries(data ?? {}).flatMap(([key, own]) =>
    hiddenIn(own, isRecord ? (safe as Record<string, unknown>)[key] : safe),
  );
}

/** What is before the data that a program calls by a name: "users = " or "users: JSON.parse(". */
const NAMED = /([\w$-]{1,60})["'\])]{0,2}\s*[:=]\s*(?:JSON\.parse\(\s*)?$/;
const nameBefore = (code: string, at: number) => NAMED.exec(code.slice(Math.max(0, at - 100), at))?.[1] ?? '';

/** A text in quotes that is data itself and has escapes, as in `JSON.parse("{\"password\":\"…\"}")`. */
const DATA_AS_TEXT = /(["'])\s*(?:[[{](?:(?!\1)[^\\\n])*)\\.(?:(?!\1)[^\\\n]|\\.)*\1/g;

/** Hides secrets in the records and lists of a program by the same rules as in data. The rest of the program stays. */
function withoutSecretsInData(program: string): string {
  if (!ANY_NAME.test(program)) return program;
  const code = program.replace(DATA_AS_TEXT, (quoted, _: string, at: number) => {
    const name = `${nameBefore(program, at)}=`;
    const text = textIn(quoted);
    const safe = withoutSecretsInData(name + text).slice(name.length);
    return safe === text ? quoted : inQuotes(safe, quoted);
  });
  let [rest, end] = ['', 0];
  for (const { from, to, data } of dataIn(code)) {
    const written = code.slice(from, to);
    const key = nameBefore(code, from);
    if (!isSecretKey(key) && !ANY_NAME.test(written)) continue;
    const hidden = new Map(hiddenIn(data, withoutSecrets(data, key, { isForeign: true })));
    if (!hidden.size) continue;
    rest += code.slice(end, from) + replaceTexts(written, (text) => hidden.get(text) ?? text);
    end = to;
  }
  return rest + code.slice(end);
}

const IN_SCRIPT = /(<script\b[^>]*>)([^]+?)(?=<\/script|$)/gi;

/** Hides secrets in the data of scripts in markup: pages often get their first data in such scripts. */
const withoutSecretsInScripts = (markup: string) =>
  markup.replace(IN_SCRIPT, (_, tag: string, code: string) => tag + withoutSecretsInData(withLetters(code)));

/** Data in an attribute, as in `data-page="{&quot;passwords&quot;:…}"`. */
const DATA_IN_ATTRIBUTE = /([\w:.@-]+=)(?:"(\s*[[{][^"]*)"|'(\s*[[{][^']*)')/g;
const SIGNS: Record<string, string> = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  '#34': '"',
  '#39': "'",
};

const withoutSecretsInAttributes = (markup: string) =>
  markup.replace(DATA_IN_ATTRIBUTE, (whole, name: string, inDouble?: string, inSingle?: string) => {
    const text = (inDouble ?? inSingle ?? '').replace(
      /&(#?\w+);/g,
      (sign, called: string) => SIGNS[called] ?? sign,
    );
    const safe = withoutSecretsInData(name + text).slice(name.length);
    return safe === text ? whole : `${name}"${escapeHtml(safe)}"`;
  });

const withoutSecretsInMarkup = (text: string) =>
  /<\w/.test(text)
    ? withoutColumnsInMarkup(withoutSecretsInAttributes(withoutSecretsInScripts(text)), REDACTED)
    : text;

/** Whether a text in a program's markup looks like a password. A placeholder such as "{password}" doesn't. */
const isWritten = (text: string) => isMadeUp(text) && !/[{}]/.test(text);

/** Hides the secrets in one of a screen's files. `field` is the file's name. */
export function evidence(field: string, value: unknown): unknown {
  if (typeof value !== 'string') return withoutSecrets(value, '', { isForeign: field === 'state' });
  // scripts and styles are searched with other patterns, since the usual ones would damage the markup in them
  const isCode = field === 'scripts' || field === 'styles';
  if (isCode) {
    const code = withoutSecretsInData(withLetters(value.replace(MAP_IN_SCRIPT, `$1${REDACTED}`)));
    const rest = textWithoutSecrets(withoutMarkedTexts(code, isWritten), BARE_FIELD_IN_CODE);
    if (!ANY_NAME.test(rest)) return rest;
    return rest.replace(TEXT_OR_COMMENT, (text) => text.replace(IN_SENTENCE, `$1${REDACTED}`));
  }
  return withoutSecrets(field === 'html' ? value.replace(/<script\b[^]*?<\/script\s*>/gi, '') : value);
}
