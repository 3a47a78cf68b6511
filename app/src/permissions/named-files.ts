// What a command line may mean by its words: the files that it runs or reads, also those that aren't there yet.
import { resolve } from 'node:path';
import { withHome } from '../foundation/home-word.ts';
import { isUnseenPlace, spelledUsually } from '../foundation/network-path.ts';
import { foldersOf, scriptTargets } from './command-guard.ts';
import { commandsIn, withoutQuoting } from './command-line.ts';
import { knownCommand } from './known-commands.ts';

/** What is longer still names its files between blanks. */
const READ_BY_WORDS = 20_000;
/** Nobody writes so many by hand; looking for their parts too would hold the card up. */
const MANY_WORDS = 300;
/** "node build" runs "build.js", "python -m tool" runs "tool.py". */
const ENDINGS = ['.js', '.mjs', '.cjs', '.py', '.sh', '/index.js', '/__main__.py'];

/** None for a line that only reads: what it finds there makes no difference to what it does. */
export function placesNamedIn(command: string, cwd: string): string[] {
  const commands = commandsIn(command.slice(0, READ_BY_WORDS));
  const isLong = command.length > READ_BY_WORDS;
  const onlyReads = commands.every(({ words }) => {
    const { isHarmless, isKnown } = knownCommand(words);
    return isHarmless && words.every((word, index) => !index || isKnown(word));
  });
  if (onlyReads && !isLong) return [];

  const words = [
    ...commands.flatMap(({ words, input }) => [...words, ...input]).map(({ text }) => text),
    ...(isLong ? withoutQuoting(command).split(/[\s;&|<>()`]+/) : []),
  ];
  const run = scriptTargets(command);
  const names = [...new Set(words.flatMap((word) => [word, ...word.split(/[=,:@]/)]))].filter(
    // a log grows by itself
    (name) => name && (!name.endsWith('.log') || run.includes(name)),
  );
  const withParts =
    names.length > MANY_WORDS
      ? names
      : names.flatMap((name) => [name, ...(name.startsWith('-') ? [] : partsOf(name))]);
  const places = [...foldersOf(command, cwd)].flatMap((folder) =>
    withParts.map((name) => resolve(folder, withHome(name))),
  );
  return [...new Set(places)].filter((place) => !isUnseenPlace(spelledUsually(place)));
}

const partsOf = (name: string) =>
  ENDINGS.flatMap((ending) => [name + ending, name.replaceAll('.', '/') + ending]);
