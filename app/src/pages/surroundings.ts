// Functions of the windows that this folder needs but can't import. `main.ts` sets these functions.
import { isWebAddress } from '../shared/web-address.ts';
import { shell, type ShellPage, type ShellWindow } from '../shell/index.ts';

interface Surroundings {
  mainWindow(): ShellWindow | undefined;
  /** Keeps the page at the owner's text size. */
  followTextSize(page: ShellPage): void;
  /** Asks the owner for a place, and saves a file of the platform there. */
  savePrivateFile(path: string, name: string): Promise<unknown>;
}

export let surroundings: Surroundings;

export function connectPages(given: Surroundings) {
  surroundings = given;
}

/** Opens a web address in the owner's browser. Ignores all other addresses. */
export function openInBrowser(address: string) {
  if (!isWebAddress(address)) return;
  shell.desktop
    .openAddress(address)
    .catch((failure: unknown) => console.error('No browser opened:', failure));
}
