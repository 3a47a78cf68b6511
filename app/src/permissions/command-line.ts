// A command line as a shell reads it. All that judges one reads it here: where two readings differ, one is a way around.

export interface Command {
  /** The program and what it is given. */
  words: Word[];
  /** What "<" names. */
  input: Word[];
  /** What ">" names. */
  output: Word[];
}

export interface Word {
  /** As the program gets it: r''m is "rm". */
  text: string;
  written: string;
}

const onWindows = process.platform === 'win32';
/** On Windows a backslash parts folders, and "^" escapes. Elsewhere $'\x72m' is "rm". */
const QUOTED = onWindows
  ? /(?!)()|\$?"([^"]*)"?|\$?'([^']*)'?|\^([^]?)/g
  : /\$'((?:\\[^]|[^'\\])*)'?|\$?"((?:\\[^]|[^"\\])*)"?|'([^']*)'?|\\([^]?)/g;
/** On Windows a copy is often called "tidy(1).bat". */
const PLAIN = onWindows
  ? /(?<=\w)\(\w+\)|\$(?!\()|[^ \t\r\n;&|<>()"'`$^]/
  : /\$(?!\()|[^ \t\r\n;&|<>()"'`$\\]/;
const REDIRECT = /\d*[<>]+[&|]?(?!\()|&>+/;
const END = /[;&|\r\n)`]|[$<>]?\(/;
const WORD = [QUOTED, PLAIN].map(({ source }) => source).join('|');
const TOKENS = new RegExp(`(?<redirect>${REDIRECT.source})|(?<end>${END.source})|(?<word>(?:${WORD})+)`, 'g');

/**
 * The commands of a line in their order, also those in brackets and the one that "find" is given. Comments count as
 * commands: where one begins only a shell can tell, and what follows a wrong guess would go unread.
 */
export function readLine(line: string): Command[] {
  const commands: Command[] = [];
  const begin = () => commands[commands.push({ words: [], input: [], output: [] }) - 1]!;
  let command = begin();
  let list = command.words;
  for (const { groups = {} } of joined(line).matchAll(TOKENS)) {
    const { redirect, end, word: written } = groups;
    if (written) list.push({ text: textOf(written), written });
    if (end || /^-(exec|ok)(dir)?$/.test(written ?? '')) command = begin();
    list = !redirect ? command.words : redirect.includes('<') ? command.input : command.output;
  }
  return commands.filter((one) => wordsOf(one).length);
}

/** An escaped line end joins two lines, unless its escape is escaped itself. */
const joined = (line: string) =>
  line.replace(onWindows ? /\^(\r?\n|[^])/g : /\\(\r?\n|[^])/g, (pair, next: string) =>
    next.endsWith('\n') ? '' : pair,
  );

export const wordsOf = ({ words, input, output }: Command) => [...words, ...input, ...output];

/** Also those of a line that a shell is given as one word. */
export function commandsIn(line: string): Command[] {
  return readLine(line).flatMap((command) => [
    command,
    ...wordsOf(command)
      .filter(({ text }) => holdsLine(text))
      .flatMap(({ text }) => commandsIn(text)),
  ]);
}

/** Whether one word may be a whole line for another shell. */
export const holdsLine = (text: string) => /[ \t\r\n;&|`]|[$<>]\(/.test(text);

/** The whole text as if it quoted nothing, to look for shapes in it. */
export const withoutQuoting = (text: string) => text.replace(/\\\r?\n|\$?['"]|[\\^]/g, '');

const textOf = (written: string) =>
  written.replace(QUOTED, (_, coded?: string, double?: string, single?: string, escaped?: string) => {
    if (coded) return decoded(coded);
    if (double === undefined) return single ?? escaped ?? '';
    return onWindows ? double : double.replace(/\\([$`"\\])/g, '$1');
  });

const decoded = (text: string) =>
  text.replace(
    /\\(?:[xu]([\da-f]{1,4})|([0-7]{1,3})|([^]))/gi,
    (_, hex?: string, octal?: string, letter = '') =>
      hex || octal
        ? String.fromCharCode(hex ? parseInt(hex, 16) : parseInt(octal!, 8))
        : ({ n: '\n', t: '\t' }[letter as string] ?? letter),
  );
