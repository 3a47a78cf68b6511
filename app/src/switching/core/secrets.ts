// Nothing that signs anybody in leaves for the platform, wherever in the evidence it stands.
const REDACTED = '[redacted]';

const SECRET_KEYS = new Set(
  (
    'authorization proxy-authorization cookie set-cookie password passwd secret client_secret access_token refresh_token ' +
    'id_token api_key apikey csrf csrf_token session_token'
  ).split(' '),
);

export const isSecretKey = (key: string) => {
  const name = key.toLowerCase();
  return SECRET_KEYS.has(name) || /(?:token|secret|password|apikey)$/.test(name.replace(/[_-]/g, ''));
};

const IN_QUERY =
  /([?&](?:token|access_token|refresh_token|id_token|code|key|api_key|password|secret|session)=)[^&#\s"'<>\\]*/gi;
const BEARER = /(bearer\s+)[\w.~+/-]+/gi;
/** "name=value" of a sent form, or "name": "value" of a JSON text. */
const IN_FIELD =
  /((?:token|secret|password|passwd|api[_-]?key)(?:\\?["'])?\s*[:=]\s*(?:\\?["'])?)(?!\[redacted\])[^\s"'\\&,;<>}]+/gi;

/** Also of a tag that was cut in the middle, as the beginnings of long answers are. */
const VALUE = /(\s(?:value|content)\s*=\s*)(?:"[^"]*(?:"|$)|'[^']*(?:'|$)|[^\s>]+)/gi;
const IN_TAG = /<(?:input\b|meta\b(?=[^>]*(?:token|secret)))[^>]*/gi;

const withoutFieldValues = (markup: string) =>
  markup.replace(IN_TAG, (tag) => tag.replace(VALUE, `$1"${REDACTED}"`));

const scrubText = (text: string) =>
  text.replace(IN_QUERY, `$1${REDACTED}`).replace(BEARER, `$1${REDACTED}`).replace(IN_FIELD, `$1${REDACTED}`);

export function scrub(value: unknown, key = ''): unknown {
  if (isSecretKey(key)) return REDACTED;
  if (typeof value === 'string') return scrubText(withoutFieldValues(value));
  if (Array.isArray(value)) return value.map((item) => scrub(item));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([name, own]) => [name, scrub(own, name)]));
}

/** A value made safe to go up as this file of a screen. */
export function evidence(field: string, value: unknown): unknown {
  if (typeof value !== 'string') return scrub(value);
  if (field === 'scripts') return scrubText(value); // code that writes markup stays whole
  return scrub(field === 'html' ? value.replace(/<script\b[^]*?<\/script\s*>/gi, '') : value);
}
