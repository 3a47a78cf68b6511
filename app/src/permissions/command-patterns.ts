// Compares command lines with the patterns of the owner's rules, and makes the patterns that an approval card offers.
import { isUnseenPlace, spelledUsually } from '../foundation/network-path.ts';
import { fitsWildcards, holdsWildcard } from '../foundation/wildcards.ts';
import { commandsIn, holdsLine, readLine, type Command, type Word } from './command-line.ts';
import { knownCommand } from './known-commands.ts';
import { MULTIPLEXERS, programName, READERS, RUNNING_WORDS, SHELLS, WRAPPERS } from './programs.ts';

/** Characters by which a shell runs a second command or opens a file, in bash also "$[…]" and "${…}". */
const SHELL_CHAIN = /[&;|`<>\r\n]|\$[([]|\$\{(?!\w+\})/g;
/** A variable that is set before the program's name: "ls=1 cp a b" runs "cp", not "ls". */
const ASSIGNMENT = /^[a-z_]\w*(\+?=|\[)/i;
/** A variable that usually holds a login, as in "echo $GITHUB_TOKEN". */
const LOGIN_VARIABLE = /\$\{?\w*(key|token|secret|pass|cred|auth|cookie|dsn|_ur[il])/i;
/** A text that ends in a word. In a pattern, a "*" right after such a text stands for further words, as in "ls*". */
const WORD_END = /[^ \t/\\:=*]$/;
/** A shell that runs the output of another command: "bash <(echo git push)". */
const RUNS_OUTPUT = /(?<![\w.-])(\.|source|eval|(ba|da|a|z|k|c|tc|fi)?sh)(\s+-\w+)*\s+(<\s*)?["']?([$<]\(|`)/;

/**
 * Whether an allow rule covers a line. "ls*" allows "ls" and "ls -a", but not "lsof". Chains, variables and unknown
 * options must be in the pattern itself, since they may start any program, as "git log --ext-diff" does.
 */
export function allowsCommand(pattern: string, line: string): boolean {
  const command = withoutOuterBlanks(line);
  if (chainOf(command) !== chainOf(pattern)) return false;
  // the pattern "CI=1*" names no program, so it would allow all programs
  if (ASSIGNMENT.test(command) && !(ASSIGNMENT.test(pattern) && programsIn(pattern).length)) return false;
  const stem = pattern.replace(/(?<!\*)\*+$/, '');
  const forms = stem !== pattern && WORD_END.test(stem) ? [stem, `${stem} *`, `${stem}\t*`] : [pattern];
  return (
    forms.some((form) => fitsWildcards(form, command, { caseCounts: process.platform !== 'win32' })) &&
    (!holdsWildcard(pattern) || isKnownAfter(pattern.slice(0, pattern.search(/[*?]/)), command))
  );
}

/** Whether all words after the pattern's fixed beginning are harmless. Variables with logins, for example, aren't. */
function isKnownAfter(beginning: string, line: string): boolean {
  let fixed = readLine(beginning).flatMap(({ words }) => words).length;
  return readLine(line).every(({ words }) => {
    const { isKnown } = knownCommand(words.slice(programAt(words)));
    const isHarmless = (word: Word) =>
      isKnown(word) && !LOGIN_VARIABLE.test(word.written) && !isUnseenPlace(spelledUsually(word.text));
    return words.every((word) => fixed-- > 0 || isHarmless(word));
  });
}

/**
 * Whether a deny or ask rule covers a line. Also finds the forbidden command in a chain, in quotes or brackets, by its
 * full path, after variables, started by another program, and with options before its second word.
 */
export function forbidsCommand(pattern: string, line: string): boolean {
  const forms = [pattern, pattern.replace(' ', ' -* ')];
  const fits = (command: string, before = '') => forms.some((form) => fitsWildcards(before + form, command));
  const programs = onlyReads(line) ? programsOf(readLine(line)) : programsIn(line);
  const feedsShell =
    RUNS_OUTPUT.test(line) || (/\||>\(/.test(line) && programs.slice(1).some(readsScriptFromInput));
  return (
    fits(line.trim()) ||
    programs.some((words) =>
      (['text', 'written'] as const).some((form) => {
        const [first = '', ...rest] = words.map((word) => word[form]);
        if ([first, withoutFolder(first)].some((program) => fits([program, ...rest].join(' ')))) return true;
        const given = feedsShell ? rest : givenToRun(first, rest);
        const named = given.map((word) => (word.includes('bin/') ? withoutFolder(word) : word));
        return [given, named].some((some) => fits(` ${some.join(' ')}`, '* '));
      }),
    )
  );
}

/** Whether all programs of the line only read, as in `grep "git push" notes | head`, and run no quoted words. */
function onlyReads(line: string): boolean {
  const commands = line.replace(/2>(&1|\/dev\/null)(?=[\s;&|]|$)/g, '');
  if (/[$`<>()\r\n]/.test(commands)) return false;
  return readLine(commands).every(({ words: [program] }) => READERS.has(program?.text ?? ''));
}

/** Whether the program is a shell without a script, which runs its input: "echo git push | sh -s". */
const readsScriptFromInput = ([program, ...given]: Word[]) =>
  SHELLS.has(programName(program!.text)) && given.every(({ text }) => text.startsWith('-'));

/** The words that a program runs as another command, as "env" does. Not whole command lines, see `commandsIn`. */
function givenToRun(first: string, rest: string[]): string[] {
  const program = programName(first);
  if (SHELLS.has(program)) return rest.filter((word) => !holdsLine(word));
  return WRAPPERS.has(program) || RUNNING_WORDS.test(`${program} ${rest[0]}`) ? rest : [];
}

/**
 * The pattern for "never allow": the line up to its program or subcommand. Empty if the line doesn't begin with plain
 * words.
 */
export function commandPrefix(line: string): string {
  return prefixOf(line, ([first, second, third]) => {
    const program = programName(first!.text);
    if (/^py(thon)?$/.test(program) && second?.text === '-m' && !third?.text.startsWith('-')) return 3;
    if (SHELLS.has(program)) return /^[-+]/.test(second?.text ?? '') ? 1 : 2;
    return MULTIPLEXERS.has(program) ? 2 : 1;
  });
}

/**
 * The pattern for "always allow": the line up to its program or subcommand. Empty unless all that may follow there is
 * harmless. With `isBoundToFolder`, it is harmless only in the folder where the line runs.
 */
export function harmlessPrefix(line: string): { prefix: string; isBoundToFolder: boolean } {
  const [{ words, input, output } = { words: [], input: [], output: [] }, ...others] = readLine(line);
  const { size, isHarmless, readsSettings, isKnown } = knownCommand(words);
  const isPlain =
    !others.length &&
    !input.length &&
    !output.length &&
    words.slice(0, size).every(({ text, written }) => text === written);
  const prefix = isPlain && isHarmless && words.slice(size).every(isKnown) ? prefixOf(line, () => size) : '';
  return { prefix, isBoundToFolder: readsSettings };
}

/** The first words of the line. `count` gets the words from the program on and returns how many to keep. */
function prefixOf(line: string, count: (words: Word[]) => number): string {
  const command = withoutOuterBlanks(line);
  const words = readLine(command)[0]?.words ?? [];
  const at = programAt(words);
  const staying = chainOf(command) || at === words.length ? 0 : count(words.slice(at));
  const kept = words.slice(0, at + staying).map(({ written }) => written);
  const prefix = kept.join(' ');
  const isWritten =
    command.replace(/[ \t]+/g, ' ').startsWith(prefix) && !kept.some((word) => /[ \t]/.test(word));
  return staying && isWritten && WORD_END.test(prefix) ? prefix : '';
}

const chainOf = (command: string) => command.match(SHELL_CHAIN)?.join('') ?? '';
const withoutFolder = (word: string) => word.slice(word.lastIndexOf('/') + 1);

/** The words of each command, beginning with its program. Leaves out variables that are set before the program. */
const programsIn = (line: string) => programsOf(commandsIn(line));

const programsOf = (commands: Command[]): Word[][] =>
  commands.map(({ words }) => words.slice(programAt(words))).filter((words) => words.length);

/** Trims only the blanks that a shell trims. To a shell, other blanks are part of the program's name. */
function withoutOuterBlanks(line: string): string {
  return line.replace(/^[ \t\n]+|(?<![ \t\n])[ \t\n]+$/g, '');
}

function programAt(words: Word[]): number {
  const at = words.findIndex(({ written }) => !ASSIGNMENT.test(written));
  return at < 0 ? words.length : at;
}
