// What pages need of the windows, which they don't know, and of the desktop.
import { isWebAddress } from '../shared/web-address.ts';
import { shell, type ShellPage, type ShellWindow } from '../shell/index.ts';

interface Surroundings {
  mainWindow(): ShellWindow | undefined;
  /** The page has the owner's text size from now on. */
  followTextSize(page: ShellPage): void;
  /** Asks the owner where a file of the platform goes, and saves it there. */
  savePrivateFile(path: string, name: string): Promise<unknown>;
}

export let surroundings: Surroundings;

export function connectPages(given: Surroundings) {
  surroundings = given;
}

/** Any other than a web address is dropped. */
export function openInBrowser(address: string) {
  if (!isWebAddress(address)) return;
  shell.desktop
    .openAddress(address)
    .catch((failure: unknown) => console.error('No browser opened:', failure));
}
