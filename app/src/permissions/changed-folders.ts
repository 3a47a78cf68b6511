// Finds the folders in which a command line plainly works or writes, so that they can be saved before. Folders that it
// only reads don't count: an ordinary "ls ../photos" must not wait for a copy of all photos.
import { dirname } from 'node:path';
import { isFolder } from '../foundation/file-errors.ts';
import { foldersOf } from './command-guard.ts';
import { commandsIn, type Command, type Word } from './command-line.ts';
import { onlyReads, placesIn, withFitting } from './named-files.ts';
import { programName, SHELLS, WRAPPERS } from './programs.ts';

const names = (list: string) => new Set(list.split(/\s+/));
const MOST_CHARACTERS = 20_000;
/** With more places than this, the folders that contain them are returned too, which may be saved in their stead. */
const MANY = 5;

/** Programs that change or delete whatever they are given. */
const CHANGE_ALL = names(`rm rmdir unlink shred mv rename truncate tee touch chmod chown chgrp sqlite find
  del erase rd move ren remove-item move-item rename-item set-content clear-content`);
/** Programs that only write to the last place that they are given. */
const CHANGE_LAST = names('cp install ln rsync scp copy xcopy copy-item');
/** Programs that change the files that they are given if they have such an option: "sed -i". */
const CHANGE_WITH = { programs: names('sed perl ruby'), option: /^(-\w*i|--in-place)/ };
/** Commands that change nothing as they are mostly used. */
const CHANGE_NOTHING = names(
  'cd chdir pushd popd export set test [ true sleep date exit wait read type awk gawk',
);
/** Options that name where a program works or writes: "git -C", "make -C", "npm --prefix", "pandoc -o". */
const NAMES_PLACE =
  /^(-[CdOot]|--(chdir|cwd|dir|directory|git-dir|out-?(dir|file|put)?|prefix|project|target-directory|work-tree))(=|$)/;
/** What may stand between "timeout" or "env" and the program that it starts. */
const OF_WRAPPER = /^(-|\d+[smhd]?$|\w+=)/;
/** Words after ">" that are no files. */
const NO_FILE = /^(\d*|-|\/dev\/\w+|nul)$/i;

/** Existing folders; for a file that is changed, the one that it lies in. Empty for a command that only reads. */
export function foldersChangedBy(command: string, cwd: string): string[] {
  const commands = commandsIn(command.slice(0, MOST_CHARACTERS));
  const written = commands
    .flatMap(({ output }) => output.map(({ text }) => text))
    .filter((text) => !NO_FILE.test(text));
  const given = commands.flatMap(({ words }, index) => {
    if (changesNothing(words, commands[index + 1])) return [];
    const isFed = words.some(({ text }) => programName(text) === 'xargs');
    return [placesGiven(words, isFed ? commands.slice(0, index).flatMap((one) => one.words) : [])];
  });
  if (!given.length && !written.length) return [];
  const entered = [...foldersOf(command, cwd)];
  const places = withFitting(placesIn(entered, [...written, ...given.flat()]));
  const folders = places.flatMap((place) => {
    const above = dirname(place);
    return !isFolder(place) ? above : places.length > MANY ? [above, place] : place;
  });
  // without `cwd` a command begins in the app's own folder
  const worksIn = given.length ? entered.filter((folder) => cwd || folder !== process.cwd()) : [];
  return [...new Set([...worksIn, ...folders])].filter(isFolder);
}

function changesNothing(all: Word[], next: Command | undefined): boolean {
  const start = all.findIndex(({ text }) => !OF_WRAPPER.test(text) && !WRAPPERS.has(programName(text)));
  const words = start < 0 ? [] : all.slice(start);
  const [program, option, , ...rest] = words;
  if (!program) return true;
  const name = programName(program.text);
  if (CHANGE_NOTHING.has(name) || (name === 'sed' && !words.some(isInPlace))) return true;
  // the line that a shell gets is among the commands itself
  if (SHELLS.has(name) && /^-\w*c$/.test(option?.text ?? '')) return true;
  if (name === 'find' && /^-(exec|ok)/.test(words.at(-1)?.text ?? ''))
    return !next || changesNothing(next.words, undefined);
  // "git -C ../shop log" only reads, like "git log"
  return onlyReads(option?.text === '-C' ? [program, ...rest] : words);
}

const isInPlace = ({ text }: Word) => CHANGE_WITH.option.test(text);

/** What a command changes or works in, as far as its words say. `fed` are words that it may get from others. */
function placesGiven(words: Word[], fed: Word[]): string[] {
  const texts = words.map(({ text }) => text);
  const given = texts.flatMap((text, index) => {
    if (!NAMES_PLACE.test(text)) return /^(-[CdOot]|of=)./.test(text) ? [text.replace(/^(of=|-.)/, '')] : [];
    return text.includes('=') ? [text.slice(text.indexOf('=') + 1)] : texts.slice(index + 1, index + 2);
  });
  const at = texts.findIndex((text) =>
    [CHANGE_ALL, CHANGE_LAST, CHANGE_WITH.programs].some((known) => known.has(programName(text))),
  );
  const program = programName(texts[at] ?? '');
  const isOperand = (text: string) => text !== '' && !text.startsWith('-');
  const operands = at < 0 ? [] : texts.slice(at + 1).filter(isOperand);
  if (CHANGE_LAST.has(program)) return [...given, ...operands.slice(-1)];
  if (!CHANGE_ALL.has(program) && !words.some(isInPlace)) return given;
  return [...given, ...operands, ...fed.map(({ text }) => text).filter(isOperand)];
}
