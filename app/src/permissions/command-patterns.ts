// Which command lines a rule's pattern speaks of, and the pattern that a card offers for one.
import { fitsWildcards } from '../foundation/wildcards.ts';
import {
  MULTIPLEXERS,
  programName,
  RUN_ON_REQUEST,
  RUNNING_OPTIONS,
  RUNNING_WORDS,
  SHELLS,
  WRAPPERS,
} from './programs.ts';

/**
 * Anything by which a shell runs a second command or touches a file beside the first one. Where "sh" is bash, "$[…]" and
 * "${…}" with more than a name in it can run one too.
 */
const SHELL_CHAIN = /[&;|`<>\r\n]|\$[([]|\$\{(?!\w+\})/g;
/** A shell reads "ls=1 cp a b" as a variable and the program "cp". */
const ASSIGNMENT = /^[a-z_]\w*(\+?=|\[)/i;
/** After a blank, or within a path or an option's value, a "*" goes on where it stands. */
const WORD_END = /[^ \t/\\:=*]$/;
/** What a shell drops before it looks at a word: r''m and r\m are rm. */
export const QUOTING = /\\\r?\n|\$?['"]|[\\^]/g;
/** A word with one of these is not what it seems: an empty "$X" makes the next word the program. */
const REWRITTEN = process.platform === 'win32' ? /["%!^()]/ : /["'\\$(){}[\]]/;

/**
 * "ls*" allows "ls" and "ls -a", but not "lsof". Chains, variables and options that run a command only as the pattern has
 * them itself.
 */
export function allowsCommand(pattern: string, line: string): boolean {
  const command = withoutOuterBlanks(line);
  if (chainOf(command) !== chainOf(pattern)) return false;
  // "CI=1*" names no program, so it would allow them all
  if (ASSIGNMENT.test(command) && !(ASSIGNMENT.test(pattern) && fromProgram(pattern).length)) return false;
  if (runningOptions(command).some((option) => !wordsOf(pattern).includes(option))) return false;
  const stem = pattern.replace(/(?<!\*)\*+$/, '');
  const forms = stem !== pattern && WORD_END.test(stem) ? [stem, `${stem} *`, `${stem}\t*`] : [pattern];
  return forms.some((form) => fitsWildcards(form, command, { caseCounts: process.platform !== 'win32' }));
}

/**
 * A rule that denies or asks also finds its command in a chain, in quotes or brackets, by its full path, behind variables
 * or a program that runs it, and with options before its second word.
 */
export function closesCommand(pattern: string, line: string): boolean {
  const forms = [pattern, pattern.replace(' ', ' -* ')];
  const fits = (command: string, before = '') => forms.some((form) => fitsWildcards(before + form, command));
  const unquoted = line.replace(QUOTING, '').replace(/[()]| -(exec|ok)(dir)? /g, ';');
  const links = new Set([line, unquoted].flatMap((text) => text.split(SHELL_CHAIN)));
  return (
    fits(line.trim()) ||
    [...links].some((link) => {
      const [first, ...rest] = fromProgram(link);
      if (!first) return false;
      if ([first, withoutFolder(first)].some((program) => fits([program, ...rest].join(' ')))) return true;
      if (![WRAPPERS, SHELLS].some((programs) => programs.has(programName(first)))) return false;
      const named = rest.map((word) => (word.includes('bin/') ? withoutFolder(word) : word));
      return [rest, named].some((words) => fits(` ${words.join(' ')}`, '* '));
    })
  );
}

/** The line up to its program, to be followed by "*": what "never allow" refuses. Empty where there is no such beginning. */
export function commandPrefix(line: string): string {
  return prefixOf(line, ([program = '']) => (MULTIPLEXERS.has(programName(program)) ? 2 : 1));
}

/** As `commandPrefix`, for "always allow". Empty also where the words that follow could name any other command. */
export function allowablePrefix(line: string): string {
  return prefixOf(line, (words) => {
    const count = wordsThatSayWhatRuns(words);
    return count > words.length || words.slice(0, count).some((word) => REWRITTEN.test(word)) ? 0 : count;
  });
}

function wordsThatSayWhatRuns([first = '', second = '', third = '']: string[]): number {
  const program = programName(first);
  if (WRAPPERS.has(program) || RUN_ON_REQUEST.has(program)) return 0;
  if (!MULTIPLEXERS.has(program) && !SHELLS.has(program)) return 1;
  if (/^py(thon)?$/.test(program) && second === '-m') return third.startsWith('-') ? 0 : 3;
  return /^[-+]/.test(second) || RUNNING_WORDS.test(`${program} ${second}`) ? 0 : 2;
}

/** `count` is given the words from the program on, and says how many of them stay. */
function prefixOf(line: string, count: (words: string[]) => number): string {
  const command = withoutOuterBlanks(line);
  const words = wordsOf(command);
  const at = programAt(words);
  const staying = chainOf(command) || at === words.length ? 0 : count(words.slice(at));
  const kept = words.slice(0, at + staying);
  return staying && kept.every(isWholeWord) && WORD_END.test(kept.join(' ')) ? kept.join(' ') : '';
}

const chainOf = (command: string) => command.match(SHELL_CHAIN)?.join('') ?? '';
const withoutFolder = (word: string) => word.slice(word.lastIndexOf('/') + 1);

/** As the shell hands them over: it drops the quotes around them. */
function runningOptions(command: string): string[] {
  const [program = '', ...words] = fromProgram(command.replace(QUOTING, ''));
  const line = [programName(program), ...words, ''].join(' ');
  const options = RUNNING_OPTIONS.filter(([beginning]) => beginning.test(line)).map(([, option]) => option);
  return words.filter((word) => options.some((option) => option.test(word)));
}

function fromProgram(command: string): string[] {
  const words = wordsOf(command);
  return words.slice(programAt(words));
}

/** A shell knows fewer blanks than `trim` does: any other is a letter of the program's name. */
function withoutOuterBlanks(line: string): string {
  return line.replace(/^[ \t\n]+|(?<![ \t\n])[ \t\n]+$/g, '');
}

const wordsOf = (command: string) => command.split(/[ \t]+/).filter(Boolean);

function programAt(words: string[]): number {
  const at = words.findIndex((word) => !ASSIGNMENT.test(word));
  return at < 0 ? words.length : at;
}

/** Not so where an open quote or a backslash takes the next blank into the word. */
const isWholeWord = (word: string) => !/["']|\\$/.test(word.replace(/"[^"]*"|'[^']*'/g, ''));
