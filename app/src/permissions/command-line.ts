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

/** Of "$(…)" within "$(…)". */
const MOST_LEVELS = 5;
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

/** An escaped line end joins two lines, unless its escape is escaped itself. "$IFS" is a blank. */
const joined = (line: string) =>
  line.replace(
    onWindows ? /\^(\r?\n|[^])/g : /\\(\r?\n|[^])|\$(?:IFS\b|\{IFS\})/g,
    (found, escaped?: string) => (escaped === undefined ? ' ' : escaped.endsWith('\n') ? '' : found),
  );

export const wordsOf = ({ words, input, output }: Command) => [...words, ...input, ...output];

/** Also those of a line that a shell is given as one word, each before the command that it is given to. */
export function commandsIn(line: string): Command[] {
  return [line, ...quotedAnew(line)].flatMap(readLine).flatMap((command) => [
    ...wordsOf(command)
      .filter(({ text }) => holdsLine(text))
      .flatMap(({ text }) => commandsIn(text)),
    command,
  ]);
}

/** Quotes begin anew in each "$(…)", also in a quoted one, and after a comment or a text that a program is fed with. */
function quotedAnew(line: string): string[] {
  const parts = line.split(/\n(?<=(?:[^\\]|#.*)\n)/).slice(1);
  const take = (_: string, inBrackets?: string, inTicks = '') => {
    parts.push(inBrackets ?? inTicks);
    return '_';
  };
  for (let depth = 0, rest = line; depth < MOST_LEVELS; depth++)
    rest = rest.replace(/\$?\(([^()]*)\)|`([^`]*)`/g, take);
  return parts;
}

/** Whether one word may be a whole line for another shell. */
export const holdsLine = (text: string) => /[ \t\r\n;&|`]|[$<>]\(/.test(text);

/** The whole text as if it quoted nothing, also not within quotes, to look for shapes in it. */
export const withoutQuoting = (text: string) => textOf(joined(text)).replace(/\$?['"]|[\\^]/g, '');

const textOf = (written: string) =>
  written.replace(QUOTED, (_, coded?: string, double?: string, single?: string, escaped?: string) => {
    if (coded) return decoded(coded);
    if (double === undefined) return single ?? escaped ?? '';
    return onWindows ? double : double.replace(/\\([$`"\\])/g, '$1');
  });

const decoded = (text: string) =>
  text.replace(
    /\\(x[\da-fA-F]{1,2}|u[\da-fA-F]{1,4}|U[\da-fA-F]{1,8}|[0-7]{1,3}|[^])/g,
    (_, code: string) => {
      const letter = /^[xu]./i.test(code) ? parseInt(code.slice(1), 16) : parseInt(code, 8);
      return isNaN(letter) ? ({ n: '\n', t: '\t' }[code] ?? code) : String.fromCharCode(letter);
    },
  );
