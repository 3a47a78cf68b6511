// How a typed text is told from a secret, and when a call has taken it along.

/** Of calls that hand a text on without storing it: for a guess, a look, a count or a try. */
const ASKS_ONLY =
  /[/-](suggest|preview|estimate|quote|validate|check(?!out)|analy[sz]e|search|count|test|simulate|direction)[^/]*($|[/?])/;

/** One long word of letters and digits is a key or a token, unless it is an address or the name of a file. */
export const looksSecret = (text: string) =>
  /^(?=\D*\d)(?=[^a-z]*[a-z])[\w+/=~:.-]{20,}$/i.test(text.trim()) &&
  !/^https?:|^\+?[\d\s.-]+$|\.[a-z]{2,5}$/i.test(text.trim());

/** The same on this computer: into a search, the clipboard, the browser or a voice. */
const ONLY_SHOWS = /^(composer(Suggest|Mentions)|search|copy|open|preview|coreSpeak|meetingTts)/;

/** Of a call over the bridge, if it goes to the platform by its path. */
export function routeOf(values: unknown[]) {
  const [first, second] = values;
  const { method = first, path = second } = Object(first) as { method?: unknown; path?: unknown };
  return { method, path };
}

export function isStoring({ name, values }: { name: string; values: unknown[] }): boolean {
  const { method, path } = routeOf(values);
  return !ONLY_SHOWS.test(name) && method !== 'GET' && !(typeof path === 'string' && ASKS_ONLY.test(path));
}

const SURELY_LONG = 8;

/** Whatever became of a text's blanks, its lines and its quotes on the way. */
export function wordsSent(values: unknown[]) {
  const sent = wordsOf(
    JSON.stringify(values, (_, value: unknown) => (ArrayBuffer.isView(value) ? '' : value)) ?? '',
  );
  const joined = sent.join('');
  const apart = ` ${sent.join(' ')} `;
  const whole = new Set(textsIn(values).map((text) => wordsOf(text).join(' ')));
  return {
    /** As a value of its own. */
    isWhole: (text: string) => whole.has(wordsOf(text).join(' ')),
    /** Also within a longer one. A short text must be there as words of its own. */
    isThere(text: string) {
      const words = wordsOf(text);
      const long = words.join('');
      return long.length < SURELY_LONG ? apart.includes(` ${words.join(' ')} `) : joined.includes(long);
    },
  };
}

export const isSameText = (one: string, other: string) => wordsOf(one).join(' ') === wordsOf(other).join(' ');

/** A web screen sends its record as a text. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return /^\s*[[{]/.test(value) ? [value, ...textsInJson(value)] : [value];
  if (typeof value === 'number') return [String(value)];
  if (!value || typeof value !== 'object' || ArrayBuffer.isView(value)) return [];
  return Object.values(value).flatMap(textsIn);
}

function textsInJson(text: string) {
  try {
    return textsIn(JSON.parse(text) as object);
  } catch {
    return [];
  }
}

/** Signs alone, such as a thumb, are a word too. */
const wordsOf = (text: string) =>
  text
    .replace(/\\+[nrt]/g, ' ')
    .toLowerCase()
    .match(/[\p{L}\p{N}]+/gu) ?? [text.trim()];
