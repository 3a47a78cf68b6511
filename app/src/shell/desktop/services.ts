// The types that the modules for Linux, macOS and Windows share, and stand-ins for missing services.
import type { Choice } from '../../shared/chooser.ts';
import type { Bounds, Desktop, Dialogs, Point, ScreenDisplay, Shortcuts, Stop, Tray } from '../types.ts';
import type { Display } from './x11.ts';

export interface DesktopApp {
  id: string;
  title: string;
  icon: string;
  profile: string;
  /** The command that starts the app. */
  program: { command: string; args: string[] };
}

export interface OpenedDesktop {
  /** The services that don't need the browser. */
  desktop: Omit<Desktop, 'clipboard' | 'dialogs' | 'screens'>;
  dialogs: SystemDialogs;
  screens: SystemScreens;
  /** The X11 display, for `window-hints.ts`. Null on other systems. */
  display: Display | null;
  power: { on<Name extends keyof PowerEvents>(name: Name, listener: () => void): Stop };
  stop(): void;
}

export interface SystemDialogs extends Pick<Dialogs, 'question'> {
  /**
   * Lets the owner choose files or a folder. Empty if they cancel, null if the system has no chooser. `over` is the X11
   * id of the window above which the chooser opens.
   */
  choose(choice: Choice, over?: number): Promise<string[] | null>;
}

export interface SystemScreens {
  /** The mouse position in the displays' own pixels; null if the system doesn't tell it. */
  cursor(): Promise<Point | null>;
  shoot(displays: ScreenDisplay[]): Promise<Shot[]>;
}

/** A picture in any form that a browser reads. */
export interface Shot {
  displayId: string;
  bytes: Uint8Array;
  /** The display's part in a picture of several displays, in fractions of its width and height. */
  part?: Bounds;
}

export interface PowerEvents {
  suspend: [];
  resume: [];
  unlock: [];
}

export const noTray: Tray = { available: () => false, show() {}, setTooltip() {}, setMenu() {} };

export const noShortcuts: Shortcuts = { isNone: true, register() {}, unregisterAll() {} };

export const noScreens: SystemScreens = { cursor: async () => null, shoot: async () => [] };

export const noDialogs: SystemDialogs = {
  question: () => Promise.reject(new Error('There are no dialogs without a display')),
  choose: async () => null,
};

export const noPower: OpenedDesktop['power'] = { on: () => () => {} };
