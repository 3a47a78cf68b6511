// What each system's file answers, and the answers of a service that a system or this computer does not have.
import type { Choice } from '../../shared/chooser.ts';
import type { Bounds, Desktop, Dialogs, Point, ScreenDisplay, Shortcuts, Stop, Tray } from '../types.ts';
import type { Display } from './x11.ts';

export interface DesktopApp {
  id: string;
  title: string;
  icon: string;
  profile: string;
  /** How the app is started again. */
  program: { command: string; args: string[] };
}

export interface OpenedDesktop {
  /** The services that need nothing of the browser. */
  desktop: Omit<Desktop, 'clipboard' | 'dialogs' | 'screens'>;
  dialogs: SystemDialogs;
  screens: SystemScreens;
  /** For what only the window manager can do with the app's windows. */
  display: Display | null;
  power: { on<Name extends keyof PowerEvents>(name: Name, listener: () => void): Stop };
  stop(): void;
}

export interface SystemDialogs extends Pick<Dialogs, 'question'> {
  /** Empty when the owner cancels; null where the system has no chooser. `over` is a window's number in the system. */
  choose(choice: Choice, over?: number): Promise<string[] | null>;
}

export interface SystemScreens {
  /** In the displays' own pixels. */
  cursor(): Promise<Point | null>;
  shoot(displays: ScreenDisplay[]): Promise<Shot[]>;
}

/** A picture in any form that a browser reads. */
export interface Shot {
  displayId: string;
  bytes: Uint8Array;
  /** Where the display lies in a picture of several, in fractions of its width and height. */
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
