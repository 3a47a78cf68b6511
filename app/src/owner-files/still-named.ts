/**
 * Notices what still names the old place of something that a command has moved or deleted: scheduled commands, scripts
 * that they run, and links and starters in the home folder and on the desktop. After an agent has tidied up, a nightly
 * backup would fail for months.
 */
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { entriesOf, existsSync, readlink } from '../foundation/exact-names.ts';
import { isOnNetwork } from '../foundation/mounts.ts';
import { quotedTexts } from '../foundation/quoted-texts.ts';
import { realPath } from '../foundation/real-path.ts';
import { foldersOf, scriptTargets, scriptText } from '../permissions/command-guard.ts';
import { commandsIn } from '../permissions/command-line.ts';
import { placesIn } from '../permissions/named-files.ts';
import type { ActionOrigin } from '../shared/records/action.ts';
import type { PolicyRequest } from '../shared/records/permission.ts';
import { mayWrite } from './before-step.ts';
import { scheduled } from './scheduled-commands.ts';
import { overlapping } from './watched-folder.ts';

/** The time, or a word such as "@daily", at the beginning of a scheduled command. */
const WHEN = /^\s*(@\w+|(\S+\s+){5})/;
const STARTER = /\.(desktop|service)$/;
/** Where programs and servers that begin with the computer have their starters. */
const STARTED_ALONE = ['.config/autostart', '.config/systemd/user'];
const DESKTOP = /^XDG_DESKTOP_DIR="(.+)"/m;

/** A place, and what names it: the path of a link or file, or a scheduled command. */
interface Named {
  by: string;
  place: string;
}

/** The returned function tells what still names a place from which the action's program has taken something away. */
export async function watchNames(_changedFolder: string, _origin: ActionOrigin, request: PolicyRequest) {
  if (!mayWrite(request)) return undefined;
  const before = new Map<string, string>();
  for (const { place } of await allNamed())
    if (!isOnNetwork(place) && existsSync(place)) before.set(place, realPath(place));
  if (!before.size) return undefined;
  return async (): Promise<string[]> => {
    const gone = [...before].filter(([place, real]) => !existsSync(place) && overlapping(real).length);
    if (!gone.length) return [];
    const places = new Set(gone.map(([place]) => place));
    return [...new Set((await allNamed()).flatMap(({ by, place }) => (places.has(place) ? by : [])))];
  };
}

async function allNamed(): Promise<Named[]> {
  const home = homedir();
  const commands = ((await scheduled()) ?? []).map((line) => ({ line, command: line.replace(WHEN, '') }));
  const [desktop = '~/Desktop'] = DESKTOP.exec(scriptText('.config/user-dirs.dirs', home))?.slice(1) ?? [];
  const shown = await filesIn(placesIn([home], ['', desktop]));
  const files = [
    ...placesIn(
      [home],
      commands.flatMap(({ command }) => scriptTargets(command)),
    ),
    ...[...shown, ...(await filesIn(placesIn([home], STARTED_ALONE)))].flatMap(({ path }) =>
      STARTER.test(path) ? path : [],
    ),
  ];
  const links = shown.flatMap(({ path, isLink }) => (isLink ? path : []));
  return [
    ...commands.flatMap(({ line, command }) => namedIn(command, home, `crontab: ${line}`)),
    ...files.flatMap((file) => namedIn(scriptText(file, ''), home, file)),
    ...(await Promise.all(
      links.map(async (by) => ({ by, place: resolve(dirname(by), await readlink(by)) })),
    )),
  ];
}

async function filesIn(folders: string[]) {
  const all = folders.map(async (folder) => {
    const entries = await entriesOf(folder).catch(() => []);
    return entries.flatMap(({ name, isFolder, isLink }) =>
      isFolder ? [] : { path: join(folder, name), isLink },
    );
  });
  return (await Promise.all(all)).flat();
}

/** The places that a command, script or starter may name. Most of them don't exist. */
function namedIn(text: string, home: string, by: string): Named[] {
  const words = commandsIn(text).flatMap((one) => [...one.words, ...one.input, ...one.output]);
  const names = new Set([...words.map((word) => word.text), ...quotedTexts(text.replaceAll('%20', ' '))]);
  names.delete('');
  return placesIn([...foldersOf(text, home)], [...names]).map((place) => ({ by, place }));
}
