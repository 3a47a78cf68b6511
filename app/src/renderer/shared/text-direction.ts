// Determines a text's direction by its words, not its first letter: a Hebrew sentence may begin with a brand.

/** The direction of a text; empty if the text has no words. */
type Direction = 'rtl' | 'ltr' | '';

/**
 * The number of words in a text, and how many of them are written from right to left. The counts of a growing text's
 * parts can be added up.
 */
export interface WordCount {
  words: number;
  rightToLeft: number;
}

const rightToLeftShare = 0.3;
const wordsOfASentence = 4;

const letter = /\p{L}/u;
const rightToLeftLetter = /[\u0590-\u08ff\ufb1d-\ufdfd\ufe70-\ufefc]/;
const betweenWords = /[\s\u05be/,;:()[\]"]+/;
// HTML tags, character references, web addresses and email addresses
const notProse = /<[^<>]*>|&[a-z\d#]+;|https?:\/\/[^\s<>]*|(?<![\w.+-])[\w.+-]+@[\w-]+(?:\.[\w-]+)+/gi;

export function textDirection(text: string): Direction {
  return directionOf(countWords(text));
}

/** The direction of one line; empty for names, labels and short headings, which follow the text around them. */
export function lineDirection(line: WordCount): Direction {
  return line.words >= wordsOfASentence ? directionOf(line) : '';
}

export function directionOf({ words, rightToLeft }: WordCount): Direction {
  if (!words) return '';
  return rightToLeft / words >= rightToLeftShare ? 'rtl' : 'ltr';
}

export function countWords(text: string): WordCount {
  const words = proseWords(text);
  const rightToLeft = rightToLeftLetter.test(text)
    ? words.filter((word) => rightToLeftLetter.test(word)).length
    : 0;
  return { words: words.length, rightToLeft };
}

export function sumOf(counts: WordCount[]): WordCount {
  const sum = { words: 0, rightToLeft: 0 };
  for (const count of counts) {
    sum.words += count.words;
    sum.rightToLeft += count.rightToLeft;
  }
  return sum;
}

function proseWords(text: string): string[] {
  const prose = /[<&:@]/.test(text) ? text.replace(notProse, ' ') : text;
  return prose.split(betweenWords).filter((piece) => letter.test(piece));
}
