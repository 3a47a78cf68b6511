// Finds the folders in which a command line plainly works or writes, so that a restore point can be taken before it
// runs. Leaves out folders that are only read: "ls ../photos" must not wait for a copy of all photos.
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, sep } from 'node:path';
import { isFolder } from '../foundation/file-errors.ts';
import { entriesOf } from '../foundation/folder-entries.ts';
import { realPath } from '../foundation/real-path.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import { entersFolder, foldersOf, MOST_CHARACTERS, scriptTexts } from './command-guard.ts';
import { commandsIn, type Command, type Word } from './command-line.ts';
import { NO_FILE, onlyReads, placesIn, withFitting } from './named-files.ts';
import { repositoriesAround } from './repositories-around.ts';
import { INTERPRETERS, programName, SHELLS, WRAPPERS } from './programs.ts';
import { shellScripts } from './shell-scripts.ts';

const names = (list: string) => new Set(list.split(/\s+/));
/** If a command names more folders than this in another one, one restore point of that covers them all. */
const MANY = 5;

/** Programs that change or delete all files that they are given. Also subcommands that do: "git worktree remove". */
const CHANGE_ALL =
  names(`rm rmdir remove unlink shred mv rename truncate tee touch chmod chown chgrp sqlite find
  gzip gunzip bzip bunzip xz unxz zip ex ed vi vim patch mogrify exiftool jpegoptim optipng dos2unix unix2dos
  del erase rd move ren remove-item move-item rename-item set-content clear-content`);
/** Programs that write only to the last path that they are given. */
const CHANGE_LAST = names('cp install ln scp copy xcopy copy-item convert magick ffmpeg pdfunite qpdf');
/** Programs that make one folder like another. Options with values may follow: "rsync -a . ../Backup --exclude tmp". */
const SYNCHRONISE = names('rsync rclone unison');
/** Programs that read what they are given, and write elsewhere. Owners' downloads needn't be saved for these. */
const READ_GIVEN = names('unzip unrar pdftotext pdftoppm tesseract curl open xdg-open');
/** Options and subcommands with which these programs also change the folder that they are given first. */
const CHANGES_BOTH = /^(--remove-s.*|bisync|move(to)?|delete(file)?|purge|dedupe|rmdirs?)$/;
/** Programs of which it is known what they change. */
const KNOWN = [CHANGE_ALL, CHANGE_LAST, SYNCHRONISE, READ_GIVEN];
/** Programs that change the files that they are given only if they also get this option: "sed -i". */
const CHANGE_WITH = { programs: names('sed perl ruby'), option: /^(-\w*i|--in-place)/ };
/** Commands that usually change nothing. */
const CHANGE_NOTHING = names(
  'cd chdir pushd popd export set test [ true sleep date exit wait read type awk gawk',
);
/** Programs that change a whole repository, whichever of its folders they are started in. */
const CHANGE_REPOSITORY = names('git hg svn fossil bzr brz jj');
/** Options that name where a program works or writes: "git -C", "make -C", "npm --prefix", "pandoc -o". */
const NAMES_PLACE =
  /^(-[CdOot]|--(chdir|cwd|dir|directory|git-dir|out-?(dir|file|put)?|prefix|project|target-directory|work-tree))(=|$)/;
/** Words that may stand between "timeout" or "env" and the program that it starts. */
const OF_WRAPPER = /^(-|\d+[smhd]?$|\w+=)/;
/** A variable other than HOME, or the output of another command: "$(dirname ../shop/a)". */
const VARIABLE = /\$(\(|\{?(?!HOME\b)\w)/;
/** Leaves out "~/a" and "$HOME/a", which are read like any path. */
const SPEAKS_OF_HOME =
  /home(dir)?\(|expanduser|HOME['"\]]|(~|\$\{?HOME\}?)(?![\\/]\w)|(^|[;&|\n])\s*cd\s*([;&|\n])/;
/** How a command goes through folders whose names it doesn't know: "find ~ -name", `Path.home().rglob(…)`. */
const SEARCHES = /\bfind\b|glob|walk|\*[*/]/i;
const WORKING_FOLDER = /^\$(PWD|\{PWD\})(?=[\\/])/;
/** Options by which an interpreter gets its code: "python -c", "node -e", "python - <<END". */
const TAKES_CODE = /^-(\w*[ceE]|-eval)?$/;
/** Code that matches none of these words only reads. */
const CODE_WRITES =
  /write|save|remove|delete|unlink|rename|replace|move|copy|rmtree|\brm|truncate|chmod|execute|to_\w+\(|['"][wax]b?\+?['"]/i;

/**
 * The folders in which an action's program plainly works or writes, besides the one in which it is started: those that
 * its command line names, or a script that this runs, or those that another AI program or a tool is given.
 */
export function foldersChangedIn({ command, cwd = '', dirs = [], works_in = [] }: PolicyRequest): string[] {
  if (command === undefined) return [...dirs, ...works_in];
  const found = [command, ...shellScripts(command, cwd)].flatMap((text) => foldersChangedBy(text, cwd));
  const scripts = found.length ? scriptTexts(command, cwd).filter((text) => CODE_WRITES.test(text)) : [];
  return [...new Set([...found, ...scripts.flatMap(namedAtHome)])];
}

/**
 * Whether a command line may run code that follows the settings of its folder, as a shop's program does. Leaves out
 * programs that change only the files that they are given, such as "mv" and "sed".
 */
export function mayFollowSettings(command: string): boolean {
  const commands = commandsIn(command);
  return commands.some(({ words }, index) => {
    const name = programName(programIn(words)[0]?.text ?? '');
    const isPlain = name === 'sed' || name === 'mkdir' || CHANGE_ALL.has(name) || CHANGE_LAST.has(name);
    return !isPlain && !changesNothing(words, commands[index + 1]);
  });
}

/** The existing folders that a command changes, or in which it changes a file. Empty if it only reads. */
export function foldersChangedBy(command: string, cwd: string): string[] {
  const commands = commandsIn(command.slice(0, MOST_CHARACTERS));
  const before = (index: number) => valuesIn(commands.slice(0, index).flatMap((one) => one.words));
  const written = commands
    .flatMap(({ output }, index) =>
      output.flatMap(({ text }) => (index && VARIABLE.test(text) ? before(index) : [text])),
    )
    .filter((text) => !NO_FILE.test(text));
  const given = commands.flatMap(({ words, input }, index) => {
    if (changesNothing(words, commands[index + 1])) return [];
    const inCode = runsCode(words, input) || isMadeBy(commands, words) ? placesInCode(command) : [];
    return [[...placesGiven(words, isFed(words) ? before(index) : []), ...inCode]];
  });
  // a program may change any file that it is given: "python3 fix.py ../prices.csv"
  const handed = commands.flatMap(({ words }, index) => {
    const isKnown = words.some(({ text }) => KNOWN.some((programs) => programs.has(programName(text))));
    if (isKnown || changesNothing(words, commands[index + 1])) return [];
    return [...words.slice(1), ...(isFed(words) ? commands.slice(0, index).flatMap((one) => one.words) : [])];
  });
  const isOfRepository = commands.some(
    ({ words }, index) =>
      words.some(({ text }) => CHANGE_REPOSITORY.has(programName(text))) &&
      !changesNothing(words, commands[index + 1]),
  );
  // in "for year in ../2024 ../2025; do cd $year", the folders are words of an earlier command
  const maybeEntered = commands.flatMap(({ words }, index) =>
    given.length && words.some(entersFolder) && words.some(({ text }) => VARIABLE.test(text))
      ? before(index)
      : [],
  );
  if (!given.length && !written.length) return [];
  const entered = [...foldersOf(command, cwd)];
  const isPath = ({ text }: Word) => /[\\/]\w|\w[\\/]/.test(text) && !VARIABLE.test(text);
  const paths = handed.filter(isPath).map(({ text }) => text.replace(/^[\w-]+=/, ''));
  const places = [
    ...withFitting(placesIn(entered, [...written, ...given.flat()])),
    ...withFitting(placesIn(entered, paths)).filter(existsSync),
    ...(given.length ? namedAtHome(command) : []),
  ];
  const named = new Set(
    // of a link to a file, such as a till's database on another disk, the file's own folder is changed too
    places.flatMap((place) => (isFolder(place) ? place : [dirname(place), dirname(realPlace(place))])),
  );
  const folders = [...named, ...foldersAround(named)];
  // without `cwd`, `entered` begins with the folder in which this app was started, where the command writes nothing
  const worksIn = given.length ? entered.filter((folder) => cwd || folder !== process.cwd()) : [];
  const enteredToo = placesIn(entered, maybeEntered).map((place) =>
    isFolder(place) ? place : dirname(place),
  );
  const found = [...worksIn, ...enteredToo, ...folders].filter(isFolder);
  return [...new Set([...found, ...(isOfRepository ? found.flatMap(repositoriesAround) : [])])];
}

/** The innermost folders that hold more than `MANY` of these. */
function foldersAround(folders: Set<string>): string[] {
  const counts = new Map<string, number>();
  for (const folder of folders)
    for (let above = dirname(folder); above !== dirname(above); above = dirname(above))
      counts.set(above, (counts.get(above) ?? 0) + 1);
  const around = [...counts.keys()].filter((folder) => counts.get(folder)! > MANY);
  return around.filter((folder) => !around.some((other) => other.startsWith(folder + sep)));
}

/** The values that variables may get from these words: "../Shop" from "shop=../Shop", and each word of a loop. */
const valuesIn = (words: Word[]) =>
  words.map(({ text }) => text.replace(/^\w+=/, '')).filter((text) => text !== '' && !text.startsWith('-'));

/** Whether a command may get words of earlier ones. */
const isFed = (words: Word[]) =>
  words.some(({ text }) => programName(text) === 'xargs' || VARIABLE.test(text));

/** Whether the same command line writes the script that these words run. */
const isMadeBy = (commands: Command[], words: Word[]) =>
  commands.some(({ output }) => output.some(({ text }) => words.some((word) => word.text === text)));

const runsCode = (words: Word[], input: Word[]) =>
  words.some(({ text }) => INTERPRETERS.has(programName(text))) &&
  (input.length > 0 || words.some(({ text }) => TAKES_CODE.test(text)));

/** The paths in quotes in a program's code, each up to its first variable part. Empty for code that only reads. */
function placesInCode(code: string): string[] {
  if (!CODE_WRITES.test(code)) return [];
  const quoted = code.split(/["'`]/).map((text) => text.replace(/[{$%*][^]*/, ''));
  return quoted.filter((text) => /^(~|\.\.|[^\s]*[\\/])[^\n]*$/.test(text));
}

/**
 * The folders in the home folder that a command names, if it also speaks of home: "Path.home() / 'Downloads'". If it names
 * none but searches there, all that aren't hidden.
 */
function namedAtHome(text: string): string[] {
  if (!SPEAKS_OF_HOME.test(text)) return [];
  const words = new Set(text.split(/[^\p{L}\p{N}_.-]+/u));
  const visible = entriesOf(homedir()).filter(({ name }) => !name.startsWith('.'));
  const named = visible.filter(({ name }) => words.has(name));
  const meant = !named.length && SEARCHES.test(text) ? visible : named;
  return meant.map(({ name }) => join(homedir(), name)).filter(isFolder);
}

/** Where a path leads, or the path itself if only the system can follow it. */
function realPlace(path: string): string {
  try {
    return realPath(path);
  } catch {
    return path;
  }
}

/** The program that a command runs, and what it is given, without "timeout 60" or "env" before it. */
function programIn(words: Word[]): Word[] {
  const start = words.findIndex(({ text }) => !OF_WRAPPER.test(text) && !WRAPPERS.has(programName(text)));
  return start < 0 ? [] : words.slice(start);
}

function changesNothing(all: Word[], next: Command | undefined): boolean {
  const words = programIn(all);
  const [program, option, , ...rest] = words;
  if (!program) return true;
  const name = programName(program.text);
  if (CHANGE_NOTHING.has(name) || (name === 'sed' && !words.some(isInPlace))) return true;
  // `commandsIn` lists the line after "sh -c" as a command of its own, which is checked by itself
  if (SHELLS.has(name) && /^-\w*c$/.test(option?.text ?? '')) return true;
  if (name === 'find' && /^-(exec|ok)/.test(words.at(-1)?.text ?? ''))
    return !next || changesNothing(next.words, undefined);
  // "git -C ../shop log" only reads, like "git log"
  return onlyReads(option?.text === '-C' ? [program, ...rest] : words);
}

const isInPlace = ({ text }: Word) => CHANGE_WITH.option.test(text);

/** The files and folders that a command changes or works in, by its words. `fed`: words that it may get as input. */
function placesGiven(words: Word[], fed: string[]): string[] {
  const texts = words.map(({ text }) => text.replace(WORKING_FOLDER, '.'));
  const given = texts.flatMap((text, index) => {
    if (!NAMES_PLACE.test(text)) return /^(-[CdOot]|of=)./.test(text) ? [text.replace(/^(of=|-.)/, '')] : [];
    return text.includes('=') ? [text.slice(text.indexOf('=') + 1)] : texts.slice(index + 1, index + 2);
  });
  const at = texts.findIndex((text) =>
    [SYNCHRONISE, CHANGE_ALL, CHANGE_LAST, CHANGE_WITH.programs].some((known) =>
      known.has(programName(text)),
    ),
  );
  const program = programName(texts[at] ?? '');
  const isOperand = (text: string) => text !== '' && !text.startsWith('-');
  const operands = at < 0 ? [] : texts.slice(at + 1).filter(isOperand);
  const synchronises = SYNCHRONISE.has(program);
  const changesAll = synchronises
    ? program === 'unison' || texts.slice(at).some((text) => CHANGES_BOTH.test(text))
    : CHANGE_ALL.has(program) || words.some(isInPlace);
  // the folder that is only read comes first; with "rclone", a subcommand such as "sync" comes before it
  const others = synchronises ? operands.slice(program === 'rclone' ? 2 : 1) : operands.slice(-1);
  const changed = changesAll ? operands : synchronises || CHANGE_LAST.has(program) ? others : [];
  const places = [...given, ...changed];
  const named = fed.length ? places.filter((text) => text.search(VARIABLE) !== 0) : places;
  return changesAll || named.length < places.length ? [...named, ...fed] : places;
}
