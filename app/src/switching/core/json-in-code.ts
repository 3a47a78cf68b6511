// Finds the records and lists that a program contains as JSON, such as the rows of a table that the page itself fills.

/** The next part of a JSON text: a text in quotes, a bracket, a sign or a plain value. */
const PART = /\s*(?:("(?:[^"\\\n]|\\.)*")|([[{])|([\]}])|[,:]|-?\d[\d.e+-]*|true|false|null)/iy;
const SHORTEST = 12;

interface Found {
  from: number;
  to: number;
}

/** The places of all such records and lists, the outermost of each. What isn't JSON, such as a function, is left out. */
export function jsonIn(code: string): Found[] {
  const found: Found[] = [];
  const beginning = /[[{]/g;
  for (let next = beginning.exec(code); next; next = beginning.exec(code)) {
    const open: number[] = [];
    PART.lastIndex = next.index;
    let end = next.index;
    for (let part = PART.exec(code); part; part = PART.exec(code)) {
      end = PART.lastIndex;
      if (part[2]) open.push(end - 1);
      const from = part[3] ? open.pop()! : end;
      if (end - from >= SHORTEST) {
        while (found.length && found.at(-1)!.from > from) found.pop();
        found.push({ from, to: end });
      }
      if (!open.length) break;
    }
    beginning.lastIndex = Math.max(end, next.index + 1);
  }
  return found;
}

/** Replaces texts in quotes, except the keys of records. */
export const replaceTexts = (json: string, replace: (text: string) => string) =>
  json.replace(/"(?:[^"\\\n]|\\.)*"(\s*:)?/g, (quoted, isKey?: string) => {
    if (isKey) return quoted;
    const text = JSON.parse(quoted) as string;
    const now = replace(text);
    return now === text ? quoted : JSON.stringify(now);
  });
