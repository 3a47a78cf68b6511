// Nothing that signs anybody in leaves for the platform, wherever in the evidence it stands.
const REDACTED = '[redacted]';

const SECRET_KEYS = new Set(
  (
    'authorization proxy-authorization cookie set-cookie password passwd secret client_secret access_token refresh_token ' +
    'id_token api_key apikey csrf csrf_token session_token'
  ).split(' '),
);

/** Of a name in brackets, such as `settings[api_key][]`, the last part says what it holds. */
export const isSecretKey = (key: string) => {
  const name = (/([^[\]]+)\](?:\[\])?$/.exec(key)?.[1] ?? key).toLowerCase();
  return SECRET_KEYS.has(name) || /(?:token|secret|password|apikey|csrf)$/.test(name.replace(/[_-]/g, ''));
};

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

/** Behind a page that shows only its last letters. A plain "key" may also be the name of a record, or of a stored file. */
const isKeyValue = (key: string, value: unknown) =>
  /key$/i.test(key) &&
  typeof value === 'string' &&
  /^[\w+/=.~-]{16,}$/.test(value) &&
  isRandom(value) &&
  !FILE_NAME.test(value);

/** An ampersand and a quote also as HTML and JSON write them inside a text. */
const IN_QUERY =
  /((?:\?|&(?:amp;|#38;)?|\\u0026)(?:token|access_token|refresh_token|id_token|code|key|api_key|password|secret|session)=)[^&#\s"'<>\\]*/gi;
/** Whoever has the address of a feed reads it without signing in. */
const IN_FEED =
  /(\/(?:rss|atom|feeds?|i?cal|calendar|ics)\/(?:[^\s"'<>/?#]+\/){0,2}(?:private-)?)[\da-f]{16,}/gi;
const CREDENTIALS = /(bearer\s+|authorization.{1,16}?basic\s+)[\w.~+/=-]+/gi;
const QUOTE = String.raw`(?:\\*["'\x60]|\\+u002[27]|&(?:quot|apos|#34|#39);|%2[27])`;
const WORD = '(?:token|secret|password|passwd|api[_-]?key|csrf)';
const NAME = String.raw`${WORD}${QUOTE}?\s*(?:[:=]{1,3}|%3[ad])\s*`;
const BARE = String.raw`(?!\[redacted\])[^\s"'\\&,;<>}]+`;

/** "name": "value", to the quote that closes it. A quote that closes a text such as "Password:" opens none. */
const QUOTED_FIELD = new RegExp(
  String.raw`(${NAME}(${QUOTE}))(?<!\2[?&]?[/#]{0,2}[\w\p{L}](?:(?!\2)[^"'\x60\n]){0,80}\2)(?!\s)(?:(?!(?<!\\)\2)[^\n])+`,
  'giu',
);
/** "name=value" of a sent form. */
const BARE_FIELD = new RegExp(`(${NAME})${BARE}`, 'gi');
/** In code a name without quotes is followed by more code, except in a text and before a number. */
const BARE_FIELD_IN_CODE = new RegExp(String.raw`(${NAME})(?:(?=\d)|(?<=["'\x60?&][\w-]*=))${BARE}`, 'gi');
/** An XML element, and a field of a form sent in parts. */
const IN_ELEMENT = new RegExp(String.raw`(<[\w:.-]{0,80}${WORD}(?:\s[^<>]*)?>(?:<!\[CDATA\[)?)[^<]+`, 'gi');
const IN_PART = new RegExp(String.raw`(\bname="[^"\n]{0,80}${WORD}\]?"\r?\n\r?\n)[^\r\n]+`, 'gi');
const MAP_IN_SCRIPT = /(sourceMappingURL=data:[^,\s]*,)[^\s"'*\\]+/g;

/** Also a tag that was cut in the middle, as the beginnings of long answers are. */
const TAG = /(?:<|&lt;)(input|meta)\b(?:[^>=]+|=\s*(\\*["']|&quot;)[^]*?(?:\2|$)|=)*/gi;
const ATTRIBUTE = /([^\s"'<>/=\\;]+)(\s*=\s*)(?:(\\*["']|&quot;)[^]*?(?:\3|$)|[^\s>]+)/g;

const withoutFieldValues = (markup: string) =>
  markup.replace(TAG, (tag: string, name: string) =>
    name.toLowerCase() === 'meta' && !/token|secret|csrf/i.test(tag)
      ? tag
      : tag.replace(ATTRIBUTE, (whole, attribute: string, equals: string, quote = '"') =>
          /^(?:value|content)$/i.test(attribute) ? attribute + equals + quote + REDACTED + quote : whole,
        ),
  );

/** What the captured pages themselves call a key, by its beginning: a text may be cut behind it. */
const shown = new Set<string>();
let anyShown: RegExp | undefined;

export function hideEverywhere(secrets: string[]) {
  for (const secret of secrets) shown.add(secret.slice(0, 16).replace(/[+/.]/g, '\\$&'));
  if (shown.size) anyShown = new RegExp(`(?:${[...shown].join('|')})[\\w+/=.~-]*`, 'g');
}

const scrubText = (given: string, bareField = BARE_FIELD) => {
  const text = anyShown ? given.replace(anyShown, REDACTED) : given;
  return scrubNamed(text, bareField);
};

const scrubNamed = (text: string, bareField: RegExp) =>
  [IN_QUERY, IN_FEED, CREDENTIALS, IN_ELEMENT, IN_PART, QUOTED_FIELD, bareField].reduce(
    (rest, secret) => rest.replace(secret, `$1${REDACTED}`),
    text,
  );

export function scrub(value: unknown, key = ''): unknown {
  if (isSecretKey(key) || isKeyValue(key, value)) return REDACTED;
  if (typeof value === 'string') return scrubText(withoutFieldValues(value));
  if (Array.isArray(value)) return value.map((item) => scrub(item));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, own]) => [name, scrub(own, name)]));
}

/** A value made safe to go up as this file of a screen. */
export function evidence(field: string, value: unknown): unknown {
  if (typeof value !== 'string') return scrub(value);
  const isCode = field === 'scripts' || field === 'styles'; // code that writes markup stays whole
  if (isCode) return scrubText(value.replace(MAP_IN_SCRIPT, `$1${REDACTED}`), BARE_FIELD_IN_CODE);
  return scrub(field === 'html' ? value.replace(/<script\b[^]*?<\/script\s*>/gi, '') : value);
}
