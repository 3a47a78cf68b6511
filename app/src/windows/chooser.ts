// The window of the app's own file chooser, for desktops without one.
import { basename, dirname } from 'node:path';
import {
  chooserChannel,
  chooserPlaces,
  type Choice,
  type ChooserDoor,
  type ChooserStart,
} from '../shared/chooser.ts';
import { ownPageAddress } from '../shared/own-origin.ts';
import { shell, type ShellWindow } from '../shell/index.ts';
import { isFolder, list, makeFolder, markOthers, target } from './chooser-folders.ts';
import { mainWindow } from './main-window.ts';
import { keepToOwnPages } from './own-pages.ts';

let open: { window: ShellWindow; door: ChooserDoor } | undefined;
/** The last chosen folder, where the next chooser starts. */
let lastFolder = '';

/** Answers only the page of the open chooser window. */
export function registerChooser() {
  shell.channels.answer(chooserChannel, (sender, question, ...values) => {
    if (!open || sender.page !== open.window.page || !sender.isMainFrame) throw new Error('untrusted_sender');
    if (!Object.hasOwn(open.door, String(question)))
      throw new Error(`The chooser has no "${String(question)}"`);
    return Reflect.apply(open.door[question as keyof ChooserDoor], undefined, values);
  });
}

/** Returns the chosen paths, if any. A chooser that is open already comes to the front, and this call returns none. */
export async function chooseInOwnWindow(choice: Choice): Promise<string[]> {
  if (open) {
    open.window.show();
    return [];
  }
  const window = shell.openWindow({
    title: 'Zevovozo',
    width: 760,
    height: 520,
    minWidth: 560,
    minHeight: 360,
    page: 'chooser',
    parent: mainWindow(),
  });
  keepToOwnPages(window.page);
  window.page.load(ownPageAddress('chooser'));
  window.show();

  const accept = choice.kind === 'files' ? choice.accept : undefined;
  const listWanted: ChooserDoor['list'] = async (folder) => markOthers(await list(folder), accept);
  const chosen = await new Promise<string[]>((resolve) => {
    const finish = async (paths: string[]) => resolve(paths);
    open = { window, door: { start: () => startOf(choice), list: listWanted, makeFolder, target, finish } };
    window.on('closed', () => resolve([]));
    window.page.on('gone', () => resolve([]));
    window.page.on('failed', () => resolve([]));
  });
  open = undefined;
  window.destroy();
  if (chosen[0]) lastFolder = dirname(chosen[0]);
  return chosen;
}

async function startOf(choice: Choice): Promise<ChooserStart> {
  const places: ChooserStart['places'] = [];
  for (const name of chooserPlaces) {
    const path = shell.app.folder(name);
    if (!places.some((place) => place.path === path) && (await isFolder(path))) places.push({ name, path });
  }
  const suggested = choice.kind === 'save' ? choice.suggestedPath : '';
  const wanted = suggested ? dirname(suggested) : lastFolder;
  const folder = (await isFolder(wanted)) ? wanted : shell.app.folder('home');
  const onlyOne = choice.kind !== 'files' || choice.onlyOne === true;
  return { kind: choice.kind, onlyOne, folder, name: basename(suggested), places };
}
