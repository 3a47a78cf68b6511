/** Tells of changes in folders, and in further folders that are made or moved there later. */
import { readdirSync, watch, type FSWatcher } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { lstatSync, nameOf, onDisk } from './exact-names.ts';
import { inTurns } from './in-turns.ts';

/** More folders aren't watched: the system has a limit, and the owner's editor needs it too. */
export const MOST_FOLDERS = 2000;

export interface FolderWatch {
  places(): Iterable<string>;
  end(): void;
}

/**
 * Calls `hear` with the path of each change. `isSkipped` tells whether a new folder needn't be watched, judged by its
 * name and the names beside it. `find` gets the paths of what a new folder already contains. Undefined if the system
 * can't watch so many folders.
 */
export async function watchFolders(
  folders: string[],
  hear: (path: string) => void,
  isSkipped: (name: string, beside: string[]) => boolean,
  find: (path: string) => void = () => {},
): Promise<FolderWatch | undefined> {
  const watchers = new Map<string, FSWatcher>();
  let isOver = false;

  function watchFolder(place: string) {
    watchers.get(place)?.close();
    const options = { encoding: 'buffer', persistent: false } as const;
    const watcher = unlessGone(() =>
      watch(onDisk(place), options, (event, name) => {
        if (isOver || !name) return;
        const path = join(place, nameOf(name));
        hear(path);
        if (event === 'rename') watchNew(path);
      }),
    );
    watcher?.on('error', () => watcher.close()); // the folder has gone since
    if (watcher) watchers.set(place, watcher);
  }

  /** Watches a folder that was made or moved here, with those below it. */
  function watchNew(place: string) {
    try {
      if (watchers.size >= MOST_FOLDERS || !lstatSync(place)?.isDirectory()) return;
      if (isSkipped(basename(place), readdirSync(onDisk(dirname(place))))) return;
      watchFolder(place);
      for (const name of readdirSync(onDisk(place), 'buffer')) {
        find(join(place, nameOf(name)));
        watchNew(join(place, nameOf(name)));
      }
    } catch {
      // the folder is gone again, or the system watches no more folders
    }
  }

  function end() {
    isOver = true;
    for (const watcher of watchers.values()) watcher.close();
  }

  try {
    if (folders.length > MOST_FOLDERS) return undefined;
    await inTurns(folders, watchFolder);
  } catch {
    end(); // the system watches no more folders
    return undefined;
  }
  return { places: () => watchers.keys(), end };
}

function unlessGone<Value>(look: () => Value): Value | undefined {
  try {
    return look();
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw failure;
  }
}
