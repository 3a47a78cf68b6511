// Checks a command line, and the scripts that it names, for dangers.
import { closeSync, constants, openSync, readSync, statSync } from 'node:fs';
import { basename, isAbsolute, resolve, sep } from 'node:path';
import { withHome } from '../foundation/home-word.ts';
import { isUnseenPlace, spelledUsually } from '../foundation/network-path.ts';
import { enabled } from '../settings/capability-switches.ts';
import { RISK_IDS, type Finding, type RiskId } from '../shared/records/permission.ts';
import { dropsData, HARD_TO_READ, RULES } from './command-guard-rules.ts';
import { commandsIn, holdsLine, withoutQuoting, type Command, type Word } from './command-line.ts';
import { shapesIn } from './command-shapes.ts';
import { MACHINE_CODE } from './guarded-files.ts';
import { INTERPRETERS, programName, SHELLS, WRAPPERS } from './programs.ts';

/** What follows in a longer command or script isn't examined. */
export const MOST_CHARACTERS = 20_000;
const MOST_SCRIPTS = 5;
const MOST_FOLDERS = 10;
const LARGEST_SCRIPT = 512 * 1024;
/** Options of shells and interpreters that are followed by a value, as "-o" in "bash -o posix tidy". */
const TAKES_VALUE = /^([-+]o|-[OWXr]|--(require|import|loader|rcfile|init-file))$/;
const DATABASE_CLIENTS = /^(mysql|mariadb|psql|sqlcmd)$/;
const SCRIPT_EXT = /\.(ps1|psm1|bat|cmd|sh|bash|zsh|py|js|mjs|cjs|rb|pl|vbs|wsf)$/i;

interface Placed {
  word: string;
  before: string;
}

/** The dangers of a command line and of the scripts it names. Empty if the owner has switched the guard off. */
export function inspectCommand(command: string, cwd = ''): Finding[] {
  if (!enabled('command_guard')) return [];
  const folders = foldersOf(command, cwd);
  const inScripts = scriptTargets(command).flatMap((script) =>
    [...folders]
      .flatMap((folder) => inspect(scriptText(script, folder)))
      // a file without an ending may be any program, so in it only dangers count, and not that it is hard to read
      .filter(({ id, severity }) => SCRIPT_EXT.test(script) || (severity === 'danger' && id !== 'obfuscated'))
      .map((finding) => ({ ...finding, in: basename(script) })),
  );
  const inSql = sqlFiles(command)
    .filter((file) => [...folders].some((folder) => dropsData.test(scriptText(file, folder, Infinity))))
    .map((file): Finding => ({ id: 'delete_database', severity: 'danger', in: basename(file) }));
  return worstOfEach([...inspect(command), ...inScripts, ...inSql]);
}

/** At most one finding for each risk, the dangers first. A text that is too long to check counts as obfuscated. */
export function inspect(whole: string): Finding[] {
  const text = whole.slice(0, MOST_CHARACTERS);
  const unquoted = withoutQuoting(text);
  const findings = [
    ...findingsIn(text, ['danger', 'caution']),
    ...(unquoted === text ? [] : findingsIn(unquoted, ['danger'])),
  ];
  const hardToRead =
    whole.length > text.length ||
    HARD_TO_READ.some(([mark, least]) => (text.match(mark)?.length ?? 0) >= least);
  return worstOfEach(hardToRead ? [...findings, { id: 'obfuscated', severity: 'danger' }] : findings);
}

function findingsIn(text: string, severities: Finding['severity'][]): Finding[] {
  const occurs = shapesIn(text);
  return RISK_IDS.flatMap((id) =>
    severities.filter((severity) => RULES[id][severity]?.some(occurs)).map((severity) => ({ id, severity })),
  );
}

export const entersFolder = ({ text }: Word) => /^(cd|chdir|pushd)$/i.test(text);

/**
 * The folders in which a command line runs: `cwd`, and those of each "cd". A "cd" in brackets has no effect after the
 * brackets, so each "cd" is followed both from the last folder and from `cwd`.
 */
export function foldersOf(command: string, cwd: string): Set<string> {
  let here = resolve(cwd);
  const folders = new Set([here]);
  for (const { words } of commandsIn(command.slice(0, MOST_CHARACTERS))) {
    const change = words.findIndex(entersFolder);
    const folder = change >= 0 && words.slice(change + 1).find(({ text }) => !/^(-|\/d$)/i.test(text));
    if (!folder) continue;
    const name = withHome(folder.text);
    here = resolve(here, name);
    if (folders.add(resolve(cwd, name)).add(here).size >= MOST_FOLDERS) break;
  }
  return folders;
}

/** The first few scripts in a command line: first the words that are run, then all words with a script's ending. */
export function scriptTargets(command: string): string[] {
  const commands = commandsIn(command.slice(0, MOST_CHARACTERS));
  const words = commands.flatMap(withWordBefore);
  const piped = commands.flatMap((one, index) => {
    const before = commands[index - 1];
    return before && readsScriptFromInput(one) ? withWordBefore(before).slice(1) : [];
  });
  const run = [...words.filter(({ word, before }) => isRun(word, before)), ...piped].map(({ word }) => word);
  const named = words
    .flatMap(({ word }) => [word, ...word.split(',')])
    .filter((word) => SCRIPT_EXT.test(word));
  return [...new Set([...run, ...named])].slice(0, MOST_SCRIPTS);
}

/** The texts of the scripts in a command line, as far as they can be read. */
export const scriptTexts = (command: string, cwd: string): string[] =>
  scriptTargets(command).flatMap((script) =>
    [...foldersOf(command, cwd)].flatMap((folder) => scriptText(script, folder) || []),
  );

/** The SQL files that a command line may give to a database's client, as in "mysql shop < backup.sql". */
function sqlFiles(command: string): string[] {
  const commands = commandsIn(command.slice(0, MOST_CHARACTERS));
  const all = commands.flatMap(({ words, input }) => [...words, ...input].map(({ text }) => text));
  if (!all.some((word) => DATABASE_CLIENTS.test(programName(word)))) return [];
  return all.flatMap((word) => /[^=\s]+\.sql$/i.exec(word)?.[0] ?? []).slice(0, MOST_SCRIPTS);
}

/** Whether a shell gets no script of its own, and so runs what the command before it prints: "cat tidy | sh". */
function readsScriptFromInput(command: Command): boolean {
  const last = withWordBefore({ ...command, output: [] }).at(-1)?.word ?? '.';
  return last !== '.' && runsScripts(last) && !command.words.some(isWholeLine);
}

/** The command's words without its options, each with the word before it. A file after "<" counts as a script. */
function withWordBefore({ words, input, output }: Command): Placed[] {
  let before = '';
  const given = words.flatMap((one, index) => {
    const word = one.text;
    if (isWholeLine(one, index, words)) return []; // `commandsIn` returns the whole line as a command of its own
    if (!word || /^([-+]|\/[a-z]$|\d+[smhd]?$|\w+=)/i.test(word)) return [];
    const found = { word, before };
    // this word is an option's value; the script comes after it
    if (runsScripts(before) && TAKES_VALUE.test(words[index - 1]?.text ?? '')) return [found];
    before = word === '.' && !before ? 'source' : word; // "." means "source" only as the first word
    return [found];
  });
  const program = given.find(({ word }) => runsScripts(word))?.word ?? '<';
  return [
    ...given,
    ...input.map(({ text }) => ({ word: text, before: program })),
    ...output.map(({ text }) => ({ word: text, before: '>' })),
  ];
}

/** Whether the word is a whole command line, such as the last word of "bash -c 'cd a; ./tidy'". */
const isWholeLine = ({ text }: Word, index: number, words: Word[]) =>
  holdsLine(text) && /^-\w*c$/.test(words[index - 1]?.text ?? '');

/** Whether the word is run as a script, or by its path as a program that isn't in a folder of the system. */
function isRun(word: string, before: string): boolean {
  if (before !== '.' && runsScripts(before)) return true;
  return (
    (!before || WRAPPERS.has(programName(before))) && /[\\/]/.test(word) && !/^\/(usr|s?bin)\//.test(word)
  );
}

const runsScripts = (word: string) =>
  [SHELLS, INTERPRETERS].some((programs) => programs.has(programName(word)));

export function dangerous(findings: readonly Finding[] = []): boolean {
  return findings.some(({ severity }) => severity === 'danger');
}

/** The worst finding for each risk: the first danger, or else the first caution. */
function worstOfEach(findings: Finding[]): Finding[] {
  const kept = new Map<RiskId, Finding>();
  const ordered = findings.toSorted((a, b) => rank(a) - rank(b) || a.id.localeCompare(b.id, 'en'));
  for (const finding of ordered) if (!kept.has(finding.id)) kept.set(finding.id, finding);
  return [...kept.values()];
}

const rank = ({ severity }: Finding) => (severity === 'danger' ? 0 : 1);

/**
 * The beginning of a script's text. Empty if the script isn't a plain file, is machine code, is too large, can't be
 * read, or lies on another computer in a place that the owner hasn't opened.
 */
export function scriptText(script: string, cwd: string, largest = LARGEST_SCRIPT): string {
  // doesn't use `join`, which would resolve ".." before the link in "link/../x.sh" is followed
  const named = withHome(script);
  const file = isAbsolute(named) ? named : cwd + sep + named;
  if (isUnseenPlace(spelledUsually(file))) return '';
  let opened: number | undefined;
  try {
    const details = statSync(file);
    if (!details.isFile() || details.size > largest) return '';
    // without O_NONBLOCK, opening a file that was just replaced by a pipe would block the whole app
    opened = openSync(file, constants.O_RDONLY | constants.O_NONBLOCK);
    const bytes = Buffer.alloc(Math.min(details.size, MOST_CHARACTERS * 4));
    const length = readSync(opened, bytes);
    return MACHINE_CODE.test(bytes.toString('latin1', 0, 4))
      ? ''
      : bytes.toString('utf8', 0, length).slice(0, MOST_CHARACTERS);
  } catch {
    return '';
  } finally {
    if (opened !== undefined) closeSync(opened);
  }
}
