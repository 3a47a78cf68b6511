// How a typed text is told from a secret, and when a call has taken it along.

/** Of calls that hand a text on without storing it: for a guess, a look, a count, or into the clipboard. */
const ASKS_ONLY = /\/(suggest|preview|estimate|validate|check|analy[sz]e|search|count)[^/]*($|[/?])/;

/** One long word of letters and digits is a key or a token, unless it is an address or the name of a file. */
export const looksSecret = (text: string) =>
  /^(?=\D*\d)(?=[^a-z]*[a-z])[\w+/=~:.-]{20,}$/i.test(text.trim()) &&
  !/^https?:|^\+?[\d\s.-]+$|\.[a-z]{2,5}$/i.test(text.trim());

const ASKING = ['composerSuggest', 'copyText'];

/** Of a call over the bridge. */
export function isStoring({ name, values }: { name: string; values: unknown[] }): boolean {
  const [first, second] = values;
  const { method = first, path = second } = Object(first) as { method?: unknown; path?: unknown };
  return !ASKING.includes(name) && method !== 'GET' && !(typeof path === 'string' && ASKS_ONLY.test(path));
}

const SURELY_LONG = 8;

/** Whatever became of its blanks, its lines and its quotes on the way. A short text must be there as words of its own. */
export function isTakenBy(values: unknown[]): (text: string) => boolean {
  const sent = wordsOf(
    JSON.stringify(values, (_, value: unknown) => (ArrayBuffer.isView(value) ? '' : value)) ?? '',
  );
  const joined = sent.join('');
  const apart = ` ${sent.join(' ')} `;
  return (text) => {
    const words = wordsOf(text);
    const whole = words.join('');
    return whole.length < SURELY_LONG ? apart.includes(` ${words.join(' ')} `) : joined.includes(whole);
  };
}

const wordsOf = (text: string) =>
  text
    .replace(/\\+[nrt]/g, ' ')
    .toLowerCase()
    .match(/[\p{L}\p{N}]+/gu) ?? [];
