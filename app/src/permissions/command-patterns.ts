// Which command lines a rule's pattern speaks of, and the pattern that a card offers for one.
import { isUnseenPlace, spelledUsually } from '../foundation/network-path.ts';
import { fitsWildcards, holdsWildcard } from '../foundation/wildcards.ts';
import { commandsIn, holdsLine, readLine, type Command, type Word } from './command-line.ts';
import { knownCommand } from './known-commands.ts';
import { MULTIPLEXERS, programName, READERS, RUNNING_WORDS, SHELLS, WRAPPERS } from './programs.ts';

/**
 * Anything by which a shell runs a second command or touches a file beside the first one. Where "sh" is bash, "$[…]" and
 * "${…}" with more than a name in it can run one too.
 */
const SHELL_CHAIN = /[&;|`<>\r\n]|\$[([]|\$\{(?!\w+\})/g;
/** A shell reads "ls=1 cp a b" as a variable and the program "cp". */
const ASSIGNMENT = /^[a-z_]\w*(\+?=|\[)/i;
/** After a blank, or within a path or an option's value, a "*" goes on where it stands. */
const WORD_END = /[^ \t/\\:=*]$/;
/** A shell that runs what another command prints: "bash <(echo git push)". */
const RUNS_OUTPUT = /(?<![\w.-])(\.|source|eval|(ba|da|a|z|k|c|tc|fi)?sh)(\s+-\w+)*\s+(<\s*)?["']?([$<]\(|`)/;

/**
 * "ls*" allows "ls" and "ls -a", but not "lsof". Chains, variables and options that aren't known only as the pattern has
 * them itself: one may start any program, as "git log --ext-diff" does.
 */
export function allowsCommand(pattern: string, line: string): boolean {
  const command = withoutOuterBlanks(line);
  if (chainOf(command) !== chainOf(pattern)) return false;
  // "CI=1*" names no program, so it would allow them all
  if (ASSIGNMENT.test(command) && !(ASSIGNMENT.test(pattern) && programsIn(pattern).length)) return false;
  const stem = pattern.replace(/(?<!\*)\*+$/, '');
  const forms = stem !== pattern && WORD_END.test(stem) ? [stem, `${stem} *`, `${stem}\t*`] : [pattern];
  return (
    forms.some((form) => fitsWildcards(form, command, { caseCounts: process.platform !== 'win32' })) &&
    (!holdsWildcard(pattern) || isKnownAfter(pattern.slice(0, pattern.search(/[*?]/)), command))
  );
}

/** Whether all words of the line are known that stand behind its fixed beginning. To read another computer is to sign in there. */
function isKnownAfter(beginning: string, line: string): boolean {
  let fixed = readLine(beginning).flatMap(({ words }) => words).length;
  return readLine(line).every(({ words }) => {
    const { isKnown } = knownCommand(words.slice(programAt(words)));
    return words.every((word) => fixed-- > 0 || (isKnown(word) && !isUnseenPlace(spelledUsually(word.text))));
  });
}

/**
 * A rule that denies or asks also finds its command in a chain, in quotes or brackets, by its full path, behind variables
 * or a program that runs it, and with options before its second word.
 */
export function closesCommand(pattern: string, line: string): boolean {
  const forms = [pattern, pattern.replace(' ', ' -* ')];
  const fits = (command: string, before = '') => forms.some((form) => fitsWildcards(before + form, command));
  const programs = onlyReads(line) ? programsOf(readLine(line)) : programsIn(line);
  const feedsShell = RUNS_OUTPUT.test(line) || (/\||>\(/.test(line) && programs.slice(1).some(awaitsLines));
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

/** In `grep "git push" notes | head` a quoted line is a text that nobody runs. Any other program might. */
function onlyReads(line: string): boolean {
  const commands = line.replace(/2>(&1|\/dev\/null)(?=[\s;&|]|$)/g, '');
  if (/[$`<>()\r\n]/.test(commands)) return false;
  return readLine(commands).every(({ words: [program] }) => READERS.has(program?.text ?? ''));
}

/** A shell that is given options alone: "echo git push | sh -s". */
const awaitsLines = ([program, ...given]: Word[]) =>
  SHELLS.has(programName(program!.text)) && given.every(({ text }) => text.startsWith('-'));

/** The words with which a program runs another. A whole line that a shell is given is read by itself. */
function givenToRun(first: string, rest: string[]): string[] {
  const program = programName(first);
  if (SHELLS.has(program)) return rest.filter((word) => !holdsLine(word));
  return WRAPPERS.has(program) || RUNNING_WORDS.test(`${program} ${rest[0]}`) ? rest : [];
}

/** The line up to its program, to be followed by "*": what "never allow" refuses. Empty where there is no such beginning. */
export function commandPrefix(line: string): string {
  return prefixOf(line, ([first, second, third]) => {
    const program = programName(first!.text);
    if (/^py(thon)?$/.test(program) && second?.text === '-m' && !third?.text.startsWith('-')) return 3;
    if (SHELLS.has(program)) return /^[-+]/.test(second?.text ?? '') ? 1 : 2;
    return MULTIPLEXERS.has(program) ? 2 : 1;
  });
}

/**
 * As `commandPrefix`, for "always allow": only where nothing that may follow starts a program or writes a file.
 * `isBoundToFolder` says that this holds for the folder alone where the line runs.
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

/** `count` is given the words from the program on, and says how many of them stay. */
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

/** Of each command its program and what that is given. */
const programsIn = (line: string) => programsOf(commandsIn(line));

const programsOf = (commands: Command[]): Word[][] =>
  commands.map(({ words }) => words.slice(programAt(words))).filter((words) => words.length);

/** A shell knows fewer blanks than `trim` does: any other is a letter of the program's name. */
function withoutOuterBlanks(line: string): string {
  return line.replace(/^[ \t\n]+|(?<![ \t\n])[ \t\n]+$/g, '');
}

function programAt(words: Word[]): number {
  const at = words.findIndex(({ written }) => !ASSIGNMENT.test(written));
  return at < 0 ? words.length : at;
}
