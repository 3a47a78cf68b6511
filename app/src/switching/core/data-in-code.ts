// Finds the records and lists that a program contains as data, such as the rows of a table that the page itself fills.
// They may be JSON, or written as in programs: { passwords: ['…'], host: location.host }.

/** A text in quotes, without places that the program fills in. It may be cut at the end of the code. */
const TEXT = String.raw`"(?:[^"\\\n]|\\[^])*(?:"|$)|'(?:[^'\\\n]|\\[^])*(?:'|$)|\x60(?:[^\x60\\$]|\\[^])*(?:\x60|$)`;
/** The next part of a record or list. The last group is a number, a name, or a value that only the program knows. */
const PART = new RegExp(
  String.raw`(?:\s|/\*(?:(?!\*/)[^])*\*/)*(?:(${TEXT})|([[{])|([\]}])|([,:])|(!?-?[\w$][\w$.+-]*(?:\([^()"'\x60]{0,80}\))?))`,
  'y',
);
const SHORTEST = 12;
/** Of a longer record or list, only its parts are found: searching it as a whole would take seconds. */
const LONGEST = 500_000;

/** A comment, a text in quotes or a regular expression. A quote in a comment or expression doesn't begin a text. */
export const TEXT_OR_COMMENT = new RegExp(
  String.raw`//[^\n]*|/\*[^]*?\*/|"(?:[^"\\\n]|\\[^])*"|'(?:[^'\\\n]|\\[^])*'|\x60(?:[^\x60\\]|\\[^])*\x60` +
    String.raw`|(?<=[(,=:[!&|?{};]\s?)/(?:[^/[\\\n]|\\.|\[(?:[^\]\\\n]|\\.)*\])+/`,
  'g',
);

/** Replaces the numbers by which a program writes some letters: "\\u05e1" becomes "ס". */
export const withLetters = (code: string) =>
  code.replace(/(?<!\\)\\u([\da-f]{4})/gi, (written, number: string) => {
    const letter = String.fromCharCode(parseInt(number, 16));
    return /\p{L}|\p{M}/u.test(letter) ? letter : written;
  });

export interface Found {
  from: number;
  to: number;
  data: object;
}

const LETTERS: Record<string, string> = { n: '\n', r: '\r', t: '\t', b: '\b', f: '\f', '\n': '' };

/** The text that a program writes in quotes. */
export const textIn = (quoted: string) =>
  quoted
    .slice(1, quoted.length > 1 && quoted.endsWith(quoted[0]!) ? -1 : undefined)
    .replace(
      /\\(?:u([\da-f]{4})|x([\da-f]{2})|([^]))/gi,
      (_, ...[long, short, letter = '']: (string | undefined)[]) =>
        long || short ? String.fromCharCode(parseInt((long ?? short)!, 16)) : (LETTERS[letter] ?? letter),
    );

/** Writes a text in quotes, of the same kind as in `quoted`. */
export function inQuotes(text: string, quoted: string): string {
  const quote = quoted[0]!;
  const inside = JSON.stringify(text).slice(1, -1);
  return (
    quote + (quote === '"' ? inside : inside.replace(/\\"/g, '"').replaceAll(quote, `\\${quote}`)) + quote
  );
}

/** The value of a word that isn't in quotes. Null if only the program knows it, as for `location.host`. */
function valueOf(word: string): unknown {
  if (/^-?(?:\d[\d.]*(?:e[+-]?\d+)?)$/i.test(word)) return Number(word);
  return word === 'true' || word === 'false' ? word === 'true' : null;
}

interface Open {
  from: number;
  isList: boolean;
  entries: [key: string, value: unknown][];
  key?: string;
  /** What may come next: in a record a key, then ":", then a value, then ",". */
  next: 'key' | ':' | 'value' | ',';
}

/** Finds the records and lists in a program, but none inside others, and none with a function or other code in it. */
export function dataIn(code: string): Found[] {
  const found: Found[] = [];
  const beginning = /[[{]/g;
  for (let next = beginning.exec(code); next; next = beginning.exec(code)) {
    const open: Open[] = [];
    let end = next.index;
    PART.lastIndex = end;
    /** Ends the innermost record or list, and adds it to the one around it. */
    const close = (to: number) => {
      const { from, isList, entries } = open.pop()!;
      const data = isList ? entries.map(([, value]) => value) : Object.fromEntries(entries);
      put(data);
      if (to - from < SHORTEST || to - from > LONGEST) return;
      while (found.length && found.at(-1)!.from > from) found.pop();
      found.push({ from, to, data });
    };
    const put = (value: unknown) => {
      const around = open.at(-1);
      if (!around) return;
      around.entries.push([around.key ?? '', value]);
      around.next = ',';
    };
    for (let part = PART.exec(code); part; part = PART.exec(code)) {
      const [, text, opening, closing, sign, word] = part;
      const around = open.at(-1);
      const isValue = !around || around.next === 'value';
      if (opening && isValue) {
        const isList = opening === '[';
        open.push({ from: PART.lastIndex - 1, isList, entries: [], next: isList ? 'value' : 'key' });
      } else if (closing && around && around.isList === (closing === ']') && around.next !== ':') {
        close(PART.lastIndex);
      } else if (around && sign === around.next) {
        around.next = sign === ':' || around.isList ? 'value' : 'key';
      } else if (around?.next === 'key' && (text || word)) {
        around.key = text ? textIn(text) : word!;
        around.next = ':';
      } else if (around && isValue && (text || word)) put(text ? textIn(text) : valueOf(word!));
      else break;
      end = PART.lastIndex;
      if (!open.length) break;
    }
    // a long program may be cut off: what is still open at its end counts too
    while (open.length && !code.slice(end).trim()) close(code.length);
    beginning.lastIndex = Math.max(end, next.index + 1);
  }
  return found;
}

const TEXTS = new RegExp(`(${TEXT})(\\s*:)?`, 'g');

/** Replaces texts in quotes, except the keys of records. */
export const replaceTexts = (data: string, replace: (text: string) => string) =>
  data.replace(TEXTS, (whole: string, quoted: string, isKey?: string) => {
    if (isKey) return whole;
    const text = textIn(quoted);
    const now = replace(text);
    return now === text ? whole : inQuotes(now, quoted);
  });
