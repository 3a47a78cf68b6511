// Finds the folders in which a command line plainly works or writes, so that a restore point can be taken before it
// runs. Leaves out folders that are only read: "ls ../photos" must not wait for a copy of all photos.
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve, sep } from 'node:path';
import { lookAt } from '../foundation/exact-names.ts';
import { isFolder } from '../foundation/file-errors.ts';
import { entriesOf, namesIn } from '../foundation/folder-entries.ts';
import { quotedTexts } from '../foundation/quoted-texts.ts';
import { pathBelow, realPath } from '../foundation/real-path.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import { entersFolder, foldersOf, MOST_CHARACTERS, scriptTexts } from './command-guard.ts';
import { commandsIn, type Command, type Word } from './command-line.ts';
import { NO_FILE, onlyReads, placesIn, withFitting } from './named-files.ts';
import { repositoriesAround } from './repositories-around.ts';
import { INTERPRETERS, programName, SHELLS, WRAPPERS } from './programs.ts';
import { shellScripts } from './shell-scripts.ts';

const programs = (list: string) => new Set(list.split(/\s+/));
/** If a command names more folders than this in another one, one restore point of that covers them all. */
const MANY = 5;

/** Programs that write only to the last path that they are given. */
const CHANGE_LAST = programs('cp install ln scp copy xcopy copy-item convert magick ffmpeg pdfunite qpdf');
/** Further programs that run no code which could follow a folder's settings. */
const PLAIN =
  programs(`rm rmdir remove unlink shred mv rename truncate tee touch mkdir chmod chown chgrp sqlite find sed
  gzip gunzip bzip bunzip xz unxz zip ex ed vi vim patch mogrify exiftool jpegoptim optipng dos2unix unix2dos
  del erase rd move ren remove-item move-item rename-item set-content clear-content`);
/** Programs that only read the first path that they are given. */
const READ_FIRST = programs('rsync rclone unzip unrar pdftotext pdftoppm tesseract open xdg-open');
/** Options and subcommands with which these programs change that too. */
const CHANGES_ALL = /^(--remove-s.*|bisync|move(to)?|delete(file)?|purge|dedupe|rmdirs?)$/;
/** Options of these programs that name where they write: "cp -t", "unzip -d". */
const NAMES_PLACE = /^(-[dt]|--target-directory)$/;
/** These programs only read without such an option: "sed -i", "awk -i inplace". */
const MAY_CHANGE = programs('sed awk gawk');
const IN_PLACE = /^(-\w*i|--in-?place)/;
/** Commands that usually change nothing. */
const CHANGE_NOTHING = programs('cd chdir pushd popd export set test [ true sleep date exit wait read type');
/** Programs that change a whole repository, whichever of its folders they are started in. */
const CHANGE_REPOSITORY = programs('git hg svn fossil bzr brz jj');
/** The name of an option before its value: "make -C../shop", "npm --prefix=../shop". */
const OPTION = /^(-*[\w-]+=|-\w)/;
/** Words that may stand between "timeout" or "env" and the program that it starts. */
const OF_WRAPPER = /^(-|\d+[smhd]?$|\w+=)/;
/** A variable other than HOME, or the output of another command: "$(dirname ../shop/a)". */
const VARIABLE = /\$(\(|\{?(?!HOME\b)\w)/;
/** A variable with the value that it has if no other is given: "${1:-/media/stick}". */
const WITH_DEFAULT = /\$\{\w+:?[-=]((?:[^{}]|\{\w+\})*)\}/g;
/** Leaves out "~/a" and "$HOME/a", which are read like any path. */
const SPEAKS_OF_HOME =
  /home(dir)?\(|expanduser|HOME['"\]]|(~|\$\{?HOME\}?)(?![\\/]\w)|(^|[;&|\n])\s*cd\s*([;&|\n])/;
/** How a command goes through folders whose names it doesn't know: "find ~ -name", `Path.home().rglob(…)`. */
const SEARCHES = /(^|[^.\w])find\b|glob|walk|\*[*/]/i;
/** How a command names the home folder as a whole: "grep -rl x ~", or "find ." if it works there. */
const WHOLE_HOME = /(?<![^\s'"(=])(~|\$\{?HOME\}?)[\\/]?(?![^\s'");&|])/;
const WHOLE_FOLDER = /(?<![^\s'"(])\.[\\/]?(?![^\s'");&|])/;
/** Commands that leave the folders in a folder alone which they are given. */
const LEAVES_FOLDERS = /\b(cd|ls|du|df|mv|cp(?!\s+-[-\w]*[ar]))\s[^;&|\n]*/gi;
/** How a command unpacks an archive, perhaps into folders that only the archive names. */
const UNPACKS =
  /tar\s+(-\S+\s+)*-{0,2}\w*x|\bunzip\s+(?!-[lptvz])|\b(7z\w*|unrar)\s+[xe]\b|\bunar\b|\bcpio\b|extractall|unpack/i;
/** How code finds the folder around its own: "../", `join(base, '..')`, `dirname(__DIR__)`, `Path(__file__).parent`. */
const GOES_UP = /(?<!\.)\.\.[\\/'"`]|\.parents?\b|dirname\([^)]*(dirname|__dir)/i;
/** Stands for what "xargs" gets from earlier commands, like a variable. */
const INPUT = '$()';
const WORKING_FOLDER = /^\$(PWD|\{PWD\})(?=[\\/])/;
/** Code that matches none of these words only reads. */
const CODE_WRITES =
  /write|put_contents|save|remove|delete|unlink|rename|replace|move|copy|rmtree|\brm|truncate|chmod|execute|to_\w+\(|['"][wax]b?\+?['"]/i;

/**
 * The folders in which an action's program plainly works or writes, besides the one in which it is started: those that
 * its command line names, or a script that this runs, or those that another AI program or a tool is given.
 */
export function foldersChangedIn({ command, cwd = '', dirs = [], works_in = [] }: PolicyRequest): string[] {
  if (command === undefined) return [...dirs, ...works_in];
  const lines = [command, ...shellScripts(command, cwd)];
  const found = lines.flatMap((text) => foldersChangedBy(text, cwd));
  const byCode = (text: string) => {
    const entered = enteredBy(text, cwd);
    const scripts = scriptTexts(text, cwd).filter((code) => CODE_WRITES.test(code));
    return scripts.flatMap((code) => [
      // other paths may begin at the script's folder or at that of the command
      ...foldersHolding(placesIn(entered.slice(-1), placesInCode(code, entered).filter(isFull))),
      ...changedAtHome(code, entered),
    ]);
  };
  return [...new Set([...found, ...(found.length ? lines.flatMap(byCode) : [])])];
}

/**
 * Whether a command line may run code that follows the settings of its folder, as a shop's program does. Leaves out
 * programs that change only the files that they are given, such as "mv" and "sed".
 */
export function mayFollowSettings(command: string): boolean {
  const commands = commandsIn(command);
  return commands.some(({ words }, index) => {
    const name = programName(programIn(words)[0]?.text ?? '');
    const isPlain = CHANGE_LAST.has(name) || PLAIN.has(name);
    return !isPlain && !changesNothing(words, commands[index + 1]);
  });
}

/** The existing folders that a command changes, or in which it changes a file. Empty if it only reads. */
export function foldersChangedBy(text: string, cwd: string): string[] {
  const command = text.slice(0, MOST_CHARACTERS).replace(WITH_DEFAULT, '$1');
  const commands = commandsIn(command);
  const changing = commands.filter(({ words }, index) => !changesNothing(words, commands[index + 1]));
  const entered = enteredBy(command, cwd);
  const given = commands.flatMap((one, index) => {
    const mayChange = changing.includes(one) || (changing.length > 0 && one.words.some(entersFolder));
    const changed = mayChange ? changedAmong(one.words) : [];
    const written = one.output.flatMap(({ text }) => (NO_FILE.test(text) ? [] : text));
    // in "for year in ../2024 ../2025; do rm -r $year", the folders are words of an earlier command
    const names = [...changed, ...written];
    const values = names.some(isVariable) ? valuesIn(commands.slice(0, index)) : [];
    return [...names.filter((text) => !isVariable(text)), ...values];
  });
  const runsCode = changing.some(({ words }) => words.some(isOneOf(INTERPRETERS)));
  // a variable may have any earlier value: without the `Set`, a script of 200 lines would give most of them a hundred times
  const names = [...new Set([...given, ...(runsCode ? placesInCode(command, entered) : [])])];
  // "cd build && cmake .." works in the folder around "build", not in the one around `cwd`
  const isAround = (place: string) => pathBelow(existsSync(place) ? place : dirname(place), cwd) !== '';
  const places = [
    ...withFitting(placesIn(entered.slice(-1), names)),
    ...withFitting(placesIn(entered, names)).filter((place) => !isAround(place)),
    ...(changing.length ? [...entered.filter(isFolder), ...changedAtHome(command, entered)] : []),
  ];
  // without `cwd`, `entered` begins with the folder in which this app was started, where the command writes nothing
  const folders = new Set(foldersHolding(places).filter((folder) => cwd || folder !== process.cwd()));
  const all = [...folders, ...foldersAround(folders)];
  const isOfRepository = changing.some(({ words }) => words.some(isOneOf(CHANGE_REPOSITORY)));
  return [...new Set([...all, ...(isOfRepository ? all.flatMap(repositoriesAround) : [])])];
}

/** The folders in which a command line runs, also after "cd ~/.thunderbird/*.default". */
const enteredBy = (command: string, cwd: string) =>
  [...foldersOf(command, cwd)].flatMap((folder) =>
    folder.includes('$') || isFolder(folder) ? folder : withFitting([folder]),
  );

/** These folders, and those that hold these files. */
function foldersHolding(places: string[]): string[] {
  const folders = new Set<string>();
  const holding = new Set<string>();
  for (const place of new Set(places)) {
    if (isFolder(place)) folders.add(place);
    else holding.add(dirname(place));
    // of a link to a file, such as a till's database on another disk, the file's own folder is changed too
    if (!folders.has(place) && lookAt(place)?.isSymbolicLink()) holding.add(dirname(realPlace(place)));
  }
  for (const folder of holding) folders.add(folder).add(realPlace(folder));
  return [...folders].filter((folder) => isFolder(folder) && folder !== dirname(folder));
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

/** The values that variables may get from these commands: "../Shop" from "shop=../Shop", and each word of a loop. */
const valuesIn = (commands: Command[]) =>
  commands
    .flatMap(({ words }) => words.map(({ text }) => text.replace(OPTION, '')))
    .filter((text) => text !== '' && !isVariable(text));

/**
 * The paths in quotes in a program's code, each up to its first variable part. If the code goes up from its own folder,
 * those that begin with a folder found there are also given in full: "Path(__file__).parent.parent / 'Accounts'". Empty
 * for code that only reads.
 */
function placesInCode(code: string, entered: string[]): string[] {
  if (!CODE_WRITES.test(code)) return [];
  const quoted = code.split(/["'`]/).map((text) => text.replace(/[{$%*][^]*/, ''));
  const paths = quoted.filter((text) => /^(~|\.\.|[^\s]*[\\/])[^\n]*$/.test(text));
  return GOES_UP.test(code) ? [...paths, ...foundAround(resolve(entered.at(-1) ?? ''), quoted)] : paths;
}

/** The full paths of those of `names` that begin with a folder beside this one, or beside the one around it. */
function foundAround(folder: string, names: string[]): string[] {
  const [within, ...around] = [folder, dirname(folder), dirname(dirname(folder))].map((place) => ({
    place,
    names: new Set(namesIn(place)),
  }));
  return names.flatMap((name) => {
    const path = name.replace(/^[.\\/]+/, '');
    const [first = ''] = path.split(/[\\/]/);
    const found = within!.names.has(first) ? undefined : around.find((each) => each.names.has(first));
    return found && isFolder(join(found.place, first)) ? join(found.place, path) : [];
  });
}

const isFull = (name: string) => /^([~\\/]|[a-z]:)/i.test(name);

/**
 * The folders in the home folder that a command names, if it works there or speaks of it: "Path.home() / 'Downloads'". All
 * that aren't hidden if it may change any of them.
 */
function changedAtHome(text: string, entered: Iterable<string>): string[] {
  const worksThere = resolve([...entered].at(-1) ?? '') === homedir();
  if (!worksThere && !SPEAKS_OF_HOME.test(text)) return [];
  const words = new Set(text.split(/[^\p{L}\p{N}_.-]+/u));
  const visible = entriesOf(homedir()).filter(({ name }) => !name.startsWith('.'));
  const named = visible.filter(({ name }) => words.has(name));
  const hidden = hiddenAtHome(text);
  const given = text.replace(LEAVES_FOLDERS, '');
  const isWhole = WHOLE_HOME.test(given) || (worksThere && WHOLE_FOLDER.test(given));
  const mayBeAny = isWhole || UNPACKS.test(text) || (!named.length && !hidden.length && SEARCHES.test(text));
  const meant = mayBeAny ? visible : named;
  return [...meant.map(({ name }) => join(homedir(), name)).filter(isFolder), ...hidden];
}

/** The hidden folders that code names by their parts: `Path.home() / ".config" / "darktable" / "library.db"`. */
function hiddenAtHome(code: string): string[] {
  const paths = quotedTexts(code).map((text) => text.replace(/^\//, ''));
  const places = paths.flatMap((path) => (/^\.[^./]/.test(path) ? join(homedir(), path) : []));
  const folders = places.filter(existsSync).map((place) => (isFolder(place) ? place : dirname(place)));
  return [...new Set(folders)].filter((outer) => !folders.some((folder) => folder.startsWith(outer + sep)));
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
  if (CHANGE_NOTHING.has(name)) return true;
  if (MAY_CHANGE.has(name) && !words.some(({ text }) => IN_PLACE.test(text))) return true;
  // `commandsIn` lists the line after "sh -c" as a command of its own, which is checked by itself
  if (SHELLS.has(name) && /^-\w*c$/.test(option?.text ?? '')) return true;
  if (name === 'find' && /^-(exec|ok)/.test(words.at(-1)?.text ?? ''))
    return !next || changesNothing(next.words, undefined);
  // "git -C ../shop log" only reads, like "git log"
  return onlyReads(option?.text === '-C' ? [program, ...rest] : words);
}

/** The files and folders that a command changes or works in, by its words. */
function changedAmong(words: Word[]): string[] {
  const texts = words.map(({ text }) => text.replace(WORKING_FOLDER, '.'));
  if (words.some(entersFolder)) return texts.filter(isVariable); // `foldersOf` finds the others
  const at = words.findIndex(isOneOf(CHANGE_LAST, READ_FIRST));
  // a program may change any file that it is given: "python3 fix.py ../prices.csv"
  if (at < 0 || texts.some((text) => CHANGES_ALL.test(text))) {
    // in other programs' words, "*" may be anything: "select * from orders"
    const areFiles = words.some(isOneOf(PLAIN));
    const given = texts.slice(1).filter((text) => areFiles || /[\\/$]/.test(text));
    return [...given.map((text) => text.replace(OPTION, '')), ...(texts.includes('xargs') ? [INPUT] : [])];
  }
  const operands = texts.slice(at + 1).filter((text) => text !== '' && !text.startsWith('-'));
  const isRclone = programName(texts[at]!) === 'rclone'; // a subcommand such as "sync" comes first
  const named = texts.filter(
    (text, index) => NAMES_PLACE.test(texts[index - 1] ?? '') || /^--.*=/.test(text),
  );
  return [
    ...named.map((text) => text.replace(OPTION, '')),
    ...operands.slice(isOneOf(CHANGE_LAST)(words[at]!) ? -1 : isRclone ? 2 : 1),
  ];
}

const isOneOf =
  (...lists: ReadonlySet<string>[]) =>
  ({ text }: Word) =>
    lists.some((known) => known.has(programName(text)));

/** Whether a text begins with a variable, or with the output of another command. */
const isVariable = (text: string) => text.search(VARIABLE) === 0;
