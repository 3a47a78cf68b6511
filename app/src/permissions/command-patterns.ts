// Which command lines a rule's pattern speaks of, and the pattern that a card offers for one.
import { fitsWildcards } from '../foundation/wildcards.ts';

/** Anything by which a shell runs a second command or touches a file beside the first one. */
const SHELL_CHAIN = /[&;|`<>\r\n]|\$\(/;
/** A shell reads "ls=1 cp a b" as a variable and the program "cp". */
const ASSIGNMENT = /^[a-z_]\w*(\+?=|\[)/i;
/** After a blank, or within a path or an option's value, a "*" goes on where it stands. */
const WORD_END = /[^ \t/\\:=*]$/;

/** Programs that do very different things by their second word. */
const MULTIPLEXERS = new Set(
  'npm pnpm yarn npx git python python3 py pip node docker cargo dotnet go make gh kubectl'.split(' '),
);

/** "ls*" allows "ls" and "ls -a", but not "lsof". Chains and variables only where the pattern has them itself. */
export function allowsCommand(pattern: string, line: string): boolean {
  const command = withoutOuterBlanks(line);
  if ([SHELL_CHAIN, ASSIGNMENT].some((syntax) => syntax.test(command) && !syntax.test(pattern))) return false;
  const stem = pattern.replace(/(?<!\*)\*+$/, '');
  const forms = stem !== pattern && WORD_END.test(stem) ? [stem, `${stem} *`, `${stem}\t*`] : [pattern];
  return forms.some((form) => fitsWildcards(form, command, { caseCounts: process.platform !== 'win32' }));
}

/** A rule that denies or asks also finds its command in a chain, behind variables, and with wider blanks. */
export function closesCommand(pattern: string, line: string): boolean {
  const links = line.split(SHELL_CHAIN).map((link) => {
    const words = wordsOf(link);
    return words.slice(programAt(words)).join(' ');
  });
  return [line.trim(), ...links].some((command) => command && fitsWildcards(pattern, command));
}

/** The line up to its program, to be followed by "*". Empty where that would allow other programs too. */
export function commandPrefix(line: string): string {
  const command = withoutOuterBlanks(line);
  if (SHELL_CHAIN.test(command)) return '';
  const words = wordsOf(command);
  const at = programAt(words);
  const program = words[at]?.toLowerCase().replace(/\.(exe|cmd|bat)$/, '');
  if (!program) return '';
  const kept = words.slice(0, at + (MULTIPLEXERS.has(program) ? 2 : 1));
  return kept.every(isWholeWord) && WORD_END.test(kept.join(' ')) ? kept.join(' ') : '';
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
