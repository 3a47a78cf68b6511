// Nothing that signs anybody in leaves for the platform, wherever in the evidence it stands.
import {
  isKeyName,
  isSecretMark,
  isSecretName,
  isTelling,
  isValue,
  KEY_NAME,
  SECRET_NAME,
} from './secret-names.ts';

export const REDACTED = '[redacted]';

const SIGNS_IN = /^(?:(?:proxy-)?authorization|(?:set-)?cookie)$/i;

/** Of a name in brackets, such as `settings[api_key][]`, the last part says what it holds. */
export const isSecretKey = (key: string) => SIGNS_IN.test(key) || isSecretName(key);

/** Such as "ordersList2Title", as programs name things. */
const JOINED_WORDS = /^(?:(?:^|[A-Z]|[\W_])[a-z]{2,}|V?\d|[\W_])+$/;

/** Letters and digits, or small letters and capitals, take turns as in no word, name or date. */
export const isRandom = (text: string) =>
  /\d/.test(text) &&
  !JOINED_WORDS.test(text) &&
  (text.match(/[a-z](?=[A-Z])|[a-zA-Z](?=\d)|\d(?=[a-zA-Z])/g) ?? []).length > 3;

/** Pictures, documents and recordings. Whoever knows the address of a calendar or a feed reads it without signing in. */
const FILE_NAME =
  /\.(?:jpe?g|png|gif|webp|avif|heic|svg|ico|pdf|docx?|xlsx?|pptx?|zip|mp[34]|m4[av]|mov|webm|wav|ogg)$/i;

/** Behind a page that shows only its last letters. */
const isKey = (value: string) => /^[\w+/=.~-]{16,}$/.test(value) && isRandom(value) && !FILE_NAME.test(value);
const isKeyValue = (key: string, value: unknown) =>
  (/key$/i.test(key) || isKeyName(key)) && typeof value === 'string' && isKey(value);

/** An ampersand and a quote also as HTML and JSON write them inside a text. */
const IN_QUERY =
  /((?:\?|&(?:amp;|#38;)?|\\u0026)(?:token|access_token|refresh_token|id_token|code|key|api_key|password|secret|session)=)[^&#\s"'<>\\]*/gi;
/** Whoever has the address of a feed reads it without signing in. */
const IN_FEED =
  /(\/(?:rss|atom|feeds?|i?cal|calendar|ics)\/(?:[^\s"'<>/?#]+\/){0,2}(?:private-)?)[\da-f]{16,}/gi;
/** As in "smtp://till:word@mail.example". */
const IN_ADDRESS = /(:(?:\\*\/){2}[^\s:/?#@"'<>\\]{0,200}:)[^\s/?#@"'<>\\]+(?=@)/g;
const CREDENTIALS = /(bearer\s+|authorization.{1,16}?basic\s+)[\w.~+/=-]+/gi;
const QUOTE = String.raw`(?:\\*["'\x60]|\\+u002[27]|&(?:quot|apos|#34|#39);|%2[27])`;
const ANY_NAME = new RegExp(SECRET_NAME, 'iu');
/** A form names its fields in brackets too, which an address writes as %5B and %5D. */
const IS = String.raw`(?:\]|%5d)?(?:\[\]|%5b%5d)?${QUOTE}?\s*(?:[:=]{1,3}|%3[ad])\s*`;
const NAME = SECRET_NAME + IS;
const BARE = String.raw`(?!\[redacted\])[^\s"'\\&,;<>}]+`;

/** "name": "value", to the quote that closes it. A quote that closes a text such as "Password:" opens none. */
const QUOTED_FIELD = new RegExp(
  String.raw`(${NAME}(${QUOTE}))(?<!\2[?&]?[/#]{0,2}[\w\p{L}](?:(?!\2)[^"'\x60\n]){0,80}\2)(?!\s)(?:(?!(?<!\\)\2)[^\n])+`,
  'giu',
);
/** "name=value" of a sent form. */
const BARE_FIELD = new RegExp(`(${NAME})${BARE}`, 'giu');
/** In code a name without quotes is followed by more code, except in a text and before a number. */
const BARE_FIELD_IN_CODE = new RegExp(String.raw`(${NAME})(?:(?=\d)|(?<=["'\x60?&][\w-]*=))${BARE}`, 'giu');
/** "Your password is 5ecre7": in a sentence only what has letters and digits. */
const IN_SENTENCE = new RegExp(
  String.raw`(${SECRET_NAME}\s*(?:(?<!\p{L})(?:is|ist|lautet|est|es|è|é|jest|הוא|היא|هو|هي)(?!\p{L})|[–—は는은是为])\s*:?\s*${QUOTE}?)` +
    String.raw`(?=\S*\d)(?=\S*\p{L})[^\s"'<>]{4,}[\p{L}\d]`,
  'giu',
);
/** What a text itself calls a secret, such as "Password: …". */
export const namedIn = (text: string): string[] =>
  text.length > 8
    ? [IN_ADDRESS, ...(ANY_NAME.test(text) ? [QUOTED_FIELD, BARE_FIELD, IN_SENTENCE] : [])].flatMap((field) =>
        [...text.matchAll(field)].map(({ 0: whole, 1: name = '' }) => whole.slice(name.length)),
      )
    : [];
/** An XML element, and a field of a form sent in parts. */
const IN_ELEMENT = new RegExp(
  String.raw`(<[\w:.-]{0,80}${SECRET_NAME}(?:\s[^<>]*)?>(?:<!\[CDATA\[)?)[^<]+`,
  'giu',
);
const IN_PART = new RegExp(String.raw`(\bname="[^"\n]{0,80}${SECRET_NAME}\]?"\r?\n\r?\n)[^\r\n]+`, 'giu');
const KEY_FIELD = new RegExp(String.raw`(${KEY_NAME}${IS}${QUOTE}?)([\w+/=.~-]{16,})`, 'giu');
const MAP_IN_SCRIPT = /(sourceMappingURL=data:[^,\s]*,)[^\s"'*\\]+/g;

/** Also a tag that was cut in the middle, as the beginnings of long answers are. */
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

/** A class or a name that ends so, what else its tag says, and the text behind it. */
const MARKED = new RegExp(String.raw`(${SECRET_NAME})(?=\s|\\*["']|&quot;)[^<>]{0,1000}>([^<]+)`, 'giu');
/** They name a value, or lead to where it is changed. */
const NAMING = /^<(?:a|button|label|legend|th|dt|h\d|option|summary|script|style|title)\b/i;
const SAYS_WHAT =
  /\s(class|id|name|headers|data-[\w-]+)\s*=\s*(?:\\*["']|&quot;)?(?:[^"'=<>]*\s)?([^"'=<>\s]*)$/i;

/** Such as { name: "smtp_pass", value: "…" }, as forms and settings are often told. */
const NAMES_IT = 'name|id|key|label|title|field|code|slug|(?:option|meta)_(?:name|key)';
const HOLDS_IT = 'value(?:_sample)?|val|default|content|data|text|(?:option|meta)_value';
const NAMES = new RegExp(`^(?:${NAMES_IT})$`, 'i');
const VALUES = new RegExp(`^(?:${HOLDS_IT})$`, 'i');
/** The same in a text, such as the body of a request. */
const NAME_IN_TEXT = String.raw`(?<![\w-])(?:${NAMES_IT})${QUOTE}?\s*:\s*${QUOTE}([^"'\x60{}\\\n]{1,100}?)${QUOTE}\s*,`;
const NAMED_VALUE = new RegExp(
  String.raw`(${NAME_IN_TEXT}[^{}]{0,200}?(?<![\w-])(?:${HOLDS_IT})${QUOTE}?\s*:\s*(${QUOTE}))((?:(?!(?<!\\)\3)[^\n])+)`,
  'giu',
);
const EACH_NAME = new RegExp(NAME_IN_TEXT, 'giu');

const hideNamedValue = (whole: string, before: string, _name: string, _quote: string, value: string) =>
  isValue(value) && [...before.matchAll(EACH_NAME)].some(([, name = '']) => isSecretName(name))
    ? before + REDACTED
    : whole;

/** Such as the hidden rows that an application fills its forms from. */
const withoutMarkedTexts = (markup: string) =>
  markup.replace(MARKED, (whole: string, end: string, text: string, at: number) => {
    const before = markup.slice(Math.max(0, at - 1000), at);
    const tag = before.slice(before.lastIndexOf('<'));
    const [, attribute = '', beginning = ''] = SAYS_WHAT.exec(tag) ?? [];
    const isCalled = /^(?:class|id)$/i.test(attribute) ? isSecretMark : isSecretName;
    const isMarked = attribute && isCalled(beginning + end) && !NAMING.test(tag) && isValue(text);
    return isMarked ? whole.slice(0, -text.length) + REDACTED : whole;
  });

/** What the captured pages themselves show under the name of a secret, as patterns. */
const shown = new Set<string>();
let anyShown: RegExp | undefined;

const literal = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&');
const inMarkup = (text: string) =>
  text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;');
const inJson = (text: string) => JSON.stringify(text).slice(1, -1);

/** As texts, markup, addresses and programs write it. */
function spellingsOf(text: string): string[] {
  const sent = encodeURIComponent(text);
  const written = [text, inMarkup(text), inJson(text), inJson(inMarkup(text))];
  return [...new Set([...written, sent, sent.replace(/%20/g, '+')].map(literal))];
}

/** Also cut at the end of a text. */
function patternOf(secret: string): string {
  if (isKey(secret)) return `${literal(secret.slice(0, 16))}[\\w+/=.~-]*`;
  const whole = spellingsOf(secret);
  const rest = [...secret.slice(8)].reduceRight((more, letter) => `(?:${literal(letter)}${more})?`, '');
  return [...whole, ...(rest ? [`${literal(secret.slice(0, 8))}${rest}$`] : [])].join('|');
}

/** Answers those that are words like others: they are hidden only where they are shown. */
export function hideEverywhere(secrets: string[]): string[] {
  for (const secret of secrets) if (isKey(secret) || isTelling(secret)) shown.add(patternOf(secret));
  if (shown.size) anyShown = new RegExp([...shown].join('|'), 'g');
  return secrets.filter((secret) => !isKey(secret) && !isTelling(secret));
}

/** For what was read of the page that showed these words. */
export function withoutWords<Value>(value: Value, words: string[]): Value {
  if (!words.length) return value;
  const any = words.flatMap(spellingsOf);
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
  [IN_QUERY, IN_FEED, IN_ADDRESS, CREDENTIALS, IN_ELEMENT, IN_PART, QUOTED_FIELD, bareField]
    .reduce((rest, secret) => rest.replace(secret, `$1${REDACTED}`), text)
    .replace(NAMED_VALUE, hideNamedValue)
    .replace(KEY_FIELD, (whole: string, name: string, value: string) =>
      isKey(value) ? name + REDACTED : whole,
    );

const nameOf = (head: unknown): string =>
  typeof head === 'string' ? head : String((head as Record<string, unknown> | null)?.['name'] ?? '');

/** Such as { columns: ["name", "smtp_pass"], rows: [["Orders", "…"]] }. */
function withoutSecretColumns(fields: [string, unknown][]): [string, unknown][] {
  const isRows = (own: unknown): own is unknown[][] =>
    Array.isArray(own) && own.length > 0 && own.every(Array.isArray);
  const rows = fields.find(([, own]) => isRows(own))?.[1] as unknown[][] | undefined;
  const heads =
    rows && fields.find(([, own]) => Array.isArray(own) && !isRows(own) && own.length === rows[0]!.length);
  const secret = ((heads?.[1] ?? []) as unknown[]).map((head) => isSecretName(nameOf(head)));
  if (!secret.includes(true)) return fields;
  const hide = (cell: unknown, at: number) => (secret[at] && isValue(String(cell)) ? REDACTED : cell);
  return fields.map(([key, own]) => [key, own === rows ? rows!.map((row) => row.map(hide)) : own]);
}

function scrubFields(value: object): object {
  const fields = withoutSecretColumns(Object.entries(value));
  const isNamed = fields.some(
    ([key, own]) => NAMES.test(key) && typeof own === 'string' && isSecretName(own),
  );
  return Object.fromEntries(
    fields.map(([key, own]) => {
      const isHidden = isNamed && VALUES.test(key) && typeof own === 'string' && isValue(own);
      return [key, isHidden ? REDACTED : scrub(own, key)];
    }),
  );
}

export function scrub(value: unknown, key = ''): unknown {
  if (isSecretKey(key) || isKeyValue(key, value)) return REDACTED;
  if (typeof value === 'string') return scrubText(withoutMarkedTexts(withoutFieldValues(value)));
  if (Array.isArray(value)) return value.map((item) => scrub(item));
  return typeof value === 'object' && value !== null ? scrubFields(value) : value;
}

/** A value made safe to go up as this file of a screen. */
export function evidence(field: string, value: unknown): unknown {
  if (typeof value !== 'string') return scrub(value);
  const isCode = field === 'scripts' || field === 'styles'; // code that writes markup stays whole
  if (isCode) return scrubText(value.replace(MAP_IN_SCRIPT, `$1${REDACTED}`), BARE_FIELD_IN_CODE);
  return scrub(field === 'html' ? value.replace(/<script\b[^]*?<\/script\s*>/gi, '') : value);
}
