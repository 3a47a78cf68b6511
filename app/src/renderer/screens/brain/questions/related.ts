// Finds pairs of sources that are about the same things: they share at least two words of four or more letters.

const MOST_SOURCES = 18;
const FEWEST_SHARED = 2;

export interface Speaking {
  id: string;
  name: string;
  about: string;
}

interface Relations<Source> {
  sources: Source[];
  /** `from` and `to` are indexes into `sources`. `shared` is the number of words that both sources have. */
  lines: { from: number; to: number; shared: number }[];
}

const wordsOf = ({ name, about }: Speaking) =>
  new Set(
    `${name} ${about}`
      .toLowerCase()
      .split(/[^\p{L}\p{N}]+/u)
      .filter((word) => word.length > 3),
  );

export function relationsOf<Source extends Speaking>(all: Source[]): Relations<Source> {
  const sources = all.slice(0, MOST_SOURCES);
  const words = sources.map(wordsOf);
  const lines = words.flatMap((own, from) =>
    words.slice(from + 1).map((others, at) => ({
      from,
      to: from + 1 + at,
      shared: [...own].filter((word) => others.has(word)).length,
    })),
  );
  return { sources, lines: lines.filter(({ shared }) => shared >= FEWEST_SHARED) };
}
