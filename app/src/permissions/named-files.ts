// Finds the files that a command line may run or read, even if they don't exist yet, and the code that these may load.
import { existsSync, realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, parse, resolve, sep } from 'node:path';
import { isFolder } from '../foundation/file-errors.ts';
import { entriesOf } from '../foundation/folder-entries.ts';
import { withHome } from '../foundation/home-word.ts';
import { isUnseenPlace, spelledUsually } from '../foundation/network-path.ts';
import { fitsWildcards, holdsWildcard } from '../foundation/wildcards.ts';
import { codeBeside } from './code-beside.ts';
import { foldersOf, scriptTargets } from './command-guard.ts';
import { commandsIn, withoutQuoting, type Command, type Word } from './command-line.ts';
import { fileGuard } from './guarded-files.ts';
import { knownCommand } from './known-commands.ts';
import { programName } from './programs.ts';

/** How many of a line's characters are parsed. A longer line is also split at all its blanks. */
const READ_BY_WORDS = 20_000;
/** If a command has more words than this, parts of words aren't tried as file names, since that would take too long. */
const MANY_WORDS = 300;
/** The most files that are found for one word with a wildcard. */
const MOST_FITTING = 500;
/** With more files for all words together, a command doesn't plainly change any of them. */
const MOST_PLACES = 2000;
/** The most folders that are searched for files, for all words with wildcards together. */
const MOST_FOLDERS = 500;
const MOST_NAMED_FOLDERS = 5;
const LONGEST_NAME = 255;
const EXPANDED = /[*?]|\[[^\]]*\]|\{[^}]*\}|\$\{?\w+\}?/;
const UP_TO_VARIABLE = /^[^]*\$\{?\w+\}?[\\/]*/;
/** Endings that a program adds to a name by itself: "node build" runs "build.js", "python -m tool" runs "tool.py". */
const ENDINGS =
  '.js .mjs .cjs .ts .py .rb .pm .lua .class .sh /index.js /index.ts /__init__.py /__main__.py'.split(' ');
/** Characters that may separate two names within one word, as in "--config=a" or 'load"a"'. */
const SEPARATORS = /[=,:@'"<;]/;

/** Programs that show only the name, size and similar facts of a file, not its text. */
const SHOW_NO_TEXT = new Set(
  'ls dir tree find stat df basename dirname realpath readlink which where echo cd pwd'.split(' '),
);

/**
 * Whether a command names a file with logins whose text it could show. `openedByOwner`: the folders and files that the
 * owner has opened to agents.
 */
export function readsLogins(command: string, cwd: string, openedByOwner: readonly string[]): boolean {
  const words = commandsIn(command.slice(0, READ_BY_WORDS)).flatMap(
    ({ words: [program, ...given], input }) =>
      SHOW_NO_TEXT.has(programName(program?.text ?? '')) ? input : [...given, ...input],
  );
  const names = words.flatMap(({ text }) => [
    text,
    ...text.split(SEPARATORS),
    text.replace(UP_TO_VARIABLE, ''),
  ]);
  const places = placesIn([...foldersOf(command, cwd)], [...new Set(names)].filter(Boolean));
  const guardOf = fileGuard(openedByOwner, 'read');
  return [...places, ...placesFitting(places.filter((place) => EXPANDED.test(place)))].some(
    (place) => guardOf(place) && (/[$~]/.test(place) || existsSync(place)),
  );
}

/** Words after ">" that aren't names of files. */
export const NO_FILE = /^(\d*|-|\/dev\/\w+|nul)$/i;

/** Whether the command is known to change nothing at all. */
export const writesNothing = ({ words, output }: Command) =>
  onlyReads(words) && output.every(({ text }) => NO_FILE.test(text));

/** Whether the command is known to change nothing, except the files after ">". */
export function onlyReads(words: Word[]): boolean {
  const { isHarmless, isKnown } = knownCommand(words);
  return isHarmless && words.every((word, index) => !index || isKnown(word));
}

/**
 * The full paths of the files that a command may run or read: if one of them changes, the command may do something
 * else. Empty for a command that is known to change nothing.
 */
export function placesNamedIn(command: string, cwd: string): string[] {
  const commands = commandsIn(command.slice(0, READ_BY_WORDS));
  const isLong = command.length > READ_BY_WORDS;
  if (commands.every(({ words }) => onlyReads(words)) && !isLong) return [];

  const words = [
    ...commands.flatMap(({ words, input }) => [...words, ...input]).map(({ text }) => text),
    ...(isLong ? withoutQuoting(command).split(/[\s;&|<>()`]+/) : []),
  ];
  const run = scriptTargets(command);
  const names = [...new Set(words.flatMap((word) => [word, ...word.split(SEPARATORS)]))].filter(
    // leaves out log files that the command doesn't run, since programs change them all the time
    (name) => name && (!name.endsWith('.log') || run.includes(name)),
  );
  const withParts =
    names.length > MANY_WORDS
      ? names
      : names.flatMap((name) => [name, ...(name.startsWith('-') ? [] : partsOf(name))]);
  const entered = [...foldersOf(command, cwd)];
  // many programs can change to a folder that an option names: "env -C part sh tidy", "make -Cpart"
  const withValues = names.flatMap((name) => (/^-\w./.test(name) ? [name, name.slice(2)] : [name]));
  const named = names.length > MANY_WORDS ? [] : placesIn(entered, withValues).filter(isFolder);
  const folders = [...new Set([...entered, ...named.slice(0, MOST_NAMED_FOLDERS)])];
  const open = names.filter((name) => EXPANDED.test(name));
  const started = placesIn(
    folders,
    run.flatMap((name) => [name, ...partsOf(name)]),
  );
  return [
    ...new Set([
      ...placesIn(folders, withParts),
      ...placesIn(folders, names.length > MANY_WORDS ? [] : names.flatMap(endsOf)).filter(existsSync),
      ...placesFitting(placesIn(folders, open)),
      ...placesFitting(placesIn(folders, searchedBelow(commands))).filter(existsSync),
      ...started.flatMap(codeBeside),
    ]),
  ];
}

/** The names that "find" searches for, with wildcards for the folders above: it may run the files that it finds. */
const searchedBelow = (commands: Command[]) =>
  commands
    .filter(({ words: [program] }) => programName(program?.text ?? '') === 'find')
    .flatMap(({ words }) => words.filter((_, at) => /^-i?name$/.test(words[at - 1]?.text ?? '')))
    .filter(({ text }) => !text.endsWith('.log')) // else each new line in a log would undo the owner's answer
    .flatMap(({ text }) => ['', '*/', '*/*/', '*/*/*/'].map((above) => above + text));

/** The full path of each name in each folder, without places on other computers that the owner hasn't opened. */
export const placesIn = (folders: string[], names: string[]) =>
  folders
    .flatMap((folder) => names.flatMap((name) => placesOf(folder, withHome(name))))
    .filter((place) => !isUnseenPlace(spelledUsually(place)));

/** The full path of a name. "link/../a" has two: programs follow the link first, while `resolve` removes it. */
function placesOf(folder: string, name: string): string[] {
  const place = resolve(folder, name);
  const full = isAbsolute(name) ? name : folder + sep + name;
  if (!/(^|[\\/])\.\.[\\/]/.test(name) || isUnseenPlace(spelledUsually(full))) return [place];
  try {
    return [place, resolve(realpathSync.native(dirname(full)), basename(full))];
  } catch {
    return [place]; // the folder doesn't exist
  }
}

/** Replaces each path with wildcards by the existing paths that match it. */
export const withFitting = (places: string[]) => [
  ...places.filter((place) => !EXPANDED.test(place)),
  ...placesFitting(
    places.filter((place) => EXPANDED.test(place)),
    MOST_PLACES,
  ),
];

/** Existing files that a shell may insert for "t*.py", "[t]ool.py" or "$name.py". */
function placesFitting(patterns: string[], most = Infinity): string[] {
  const known = new Map<string, string[]>();
  function namesIn(folder: string): string[] {
    const names =
      known.get(folder) ?? (known.size < MOST_FOLDERS ? entriesOf(folder).map(({ name }) => name) : []);
    known.set(folder, names);
    return names;
  }
  const all = new Set<string>();
  for (const place of new Set(patterns)) {
    if (all.size >= most) break;
    const { root } = parse(place);
    let found = [root];
    for (const part of place.slice(root.length).split(sep)) {
      const pattern = part.replace(new RegExp(EXPANDED, 'g'), '*');
      const isHiddenToo = !/^[*?[]/.test(part); // in a shell, "*" doesn't match hidden files
      found = found
        .flatMap((folder) =>
          (pattern === part && !holdsWildcard(part)
            ? [part]
            : namesIn(folder).filter(
                (name) => fitsWildcards(pattern, name) && (isHiddenToo || !name.startsWith('.')),
              )
          ).map((name) => join(folder, name)),
        )
        .slice(0, MOST_FITTING);
    }
    for (const each of found) all.add(each);
  }
  return [...all];
}

/** All endings of an option or a path, each perhaps a file's name: "make -fnotes.txt", "sh $(pwd)/notes.txt". */
function endsOf(word: string): string[] {
  if (!/^[-/$~]/.test(word)) return [];
  const end = word.slice(-LONGEST_NAME);
  const ends = Array.from({ length: end.length - 1 }, (_, from) => end.slice(from + 1));
  return [...ends, ...partsOf(word.slice(2))]; // "python -mtool" runs "tool.py"
}

const partsOf = (name: string) =>
  ENDINGS.flatMap((ending) => [name + ending, name.replaceAll('.', '/') + ending]);
