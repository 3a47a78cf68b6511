// What each system's file answers, and the answers of a service that a system or this computer does not have.
import type { Desktop, Shortcuts, Stop, Tray } from '../types.ts';
import type { Display } from './x11.ts';

export interface DesktopApp {
  id: string;
  title: string;
  profile: string;
  /** How the app is started again. */
  program: { command: string; args: string[] };
}

export interface OpenedDesktop {
  desktop: Desktop;
  /** For what only the window manager can do with the app's windows. */
  display: Display | null;
  power: { on<Name extends keyof PowerEvents>(name: Name, listener: () => void): Stop };
  stop(): void;
}

export interface PowerEvents {
  suspend: [];
  resume: [];
  unlock: [];
}

export const noTray: Tray = { available: () => false, show() {}, setTooltip() {}, setMenu() {} };

export const noShortcuts: Shortcuts = { register() {}, unregisterAll() {} };

export const noClipboard: Desktop['clipboard'] = {
  readText: lacking('a clipboard'),
  writeText: lacking('a clipboard'),
};

export const noServices = {
  notices: { show: async () => ({ shown: false, reason: 'unsupported' }) },
  dialogs: {
    question: lacking('a dialog program'),
    folder: lacking('a folder chooser'),
    files: lacking('a file chooser'),
    save: lacking('a save dialog'),
  },
  screens: { displays: () => [], cursor: async () => null, pictures: async () => [] },
  openPath: lacking('a program that opens files'),
  showInFolder: lacking('a file manager'),
  trash: lacking('a recycle bin'),
} satisfies Partial<Desktop>;

export function lacking(what: string) {
  return () => Promise.reject(new Error(`This computer doesn't have ${what}`));
}

export const noPower: OpenedDesktop['power'] = { on: () => () => {} };
