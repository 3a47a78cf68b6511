// Splits a command line into commands and words, as a shell does. All checks must use this one parser: if two parsers
// disagreed, a command could get past one of them.

export interface Command {
  /** The program and its arguments. */
  words: Word[];
  /** Files after "<". */
  input: Word[];
  /** Files after ">". */
  output: Word[];
}

export interface Word {
  /** The word as the program gets it, without quotes: "rm" for r''m. */
  text: string;
  written: string;
}

/** How many levels of "$(…)" within "$(…)" are read. */
const MOST_LEVELS = 5;
const onWindows = process.platform === 'win32';
/** Quoted and escaped parts of a word. On Windows "^" escapes, and a backslash separates folders. */
const QUOTED = onWindows
  ? /(?!)()|\$?"([^"]*)"?|\$?'([^']*)'?|\^([^]?)/g
  : /\$'((?:\\[^]|[^'\\])*)'?|\$?"((?:\\[^]|[^"\\])*)"?|'([^']*)'?|\\([^]?)/g;
/** All other characters that a word may contain. On Windows also brackets in names such as "tidy(1).bat". */
const PLAIN = onWindows
  ? /(?<=\w)\(\w+\)|\$(?!\()|[^ \t\r\n;&|<>()"'`$^]/
  : /\$(?!\()|[^ \t\r\n;&|<>()"'`$\\]/;
const REDIRECT = /\d*[<>]+[&|]?(?!\()|&>+/;
const END = /[;&|\r\n)`]|[$<>]?\(/;
const WORD = [QUOTED, PLAIN].map(({ source }) => source).join('|');
const TOKENS = new RegExp(`(?<redirect>${REDIRECT.source})|(?<end>${END.source})|(?<word>(?:${WORD})+)`, 'g');

/** The commands of a line in order, even those in brackets, after "find -exec" and in what may be a comment. */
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

/** Joins lines that end in an escape character, and replaces "$IFS" by a blank. Other escaped characters stay. */
const joined = (line: string) =>
  line.replace(
    onWindows ? /\^(\r?\n|[^])/g : /\\(\r?\n|[^])|\$(?:IFS\b|\{IFS\})/g,
    (found, escaped?: string) => (escaped === undefined ? ' ' : escaped.endsWith('\n') ? '' : found),
  );

export const wordsOf = ({ words, input, output }: Command) => [...words, ...input, ...output];

/** All commands of a line. Those inside a command's quoted words, as in "sh -c 'ls; pwd'", come before that command. */
export function commandsIn(line: string): Command[] {
  return [line, ...quotedAnew(line)].flatMap(readLine).flatMap((command) => [
    ...wordsOf(command)
      .filter(({ text }) => holdsLine(text))
      .flatMap(({ text }) => commandsIn(text)),
    command,
  ]);
}

/** The parts of a line in which quotes begin anew, inside "$(…)" and after comments, to be read again by themselves. */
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

/** Whether a word may itself be a command line for another shell. */
export const holdsLine = (text: string) => /[ \t\r\n;&|`]|[$<>]\(/.test(text);

/** The text without quotes and escape characters, so that patterns can be searched in it. */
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
