// The app that is open in the builder. Each opening gets a new record, so that no state carries over to the next app.
import { asRecord, asText } from '../host/index.ts';
import type { AppRoutes } from './routes.ts';

export interface OpenApp {
  id: string;
  /** Whether the app is so new that the platform doesn't know it yet. */
  isNew: boolean;
  /** Calls the platform for this app, even if the owner has opened another app by then. */
  routes: AppRoutes;
  /** Whether this app is still the open one. Check this after every wait. */
  isOpen(): boolean;
  /** Whether a build is running. Meanwhile no version can be restored or published. */
  isBuilding: boolean;
}

/** One tab of the open app. */
export interface TabView {
  node: HTMLElement;
  /** Called when the tab is selected again; for the tab with the files also when a build ends while it is open. */
  refresh(): unknown;
  /** Called when a build has started or ended. */
  onBuild?(): void;
}

/** The style that a new app begins with. */
export interface Style {
  id: string;
  name: string;
  palette: unknown;
}

export function readStyle(design: unknown): Style | undefined {
  const { id, name, defaultPalette } = asRecord(design);
  return asText(id)
    ? { id: asText(id), name: asText(name) || asText(id), palette: defaultPalette }
    : undefined;
}

export function newAppId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(8));
  return `app_${[...bytes].map((byte) => byte.toString(16).padStart(2, '0')).join('')}`;
}
