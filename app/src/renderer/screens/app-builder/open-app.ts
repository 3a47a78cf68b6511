// The app that is open in the builder: one record for each opening, so that nothing of the last app reaches the next.
import { asRecord, asText } from '../host/index.ts';
import type { AppRoutes } from './routes.ts';

export interface OpenApp {
  id: string;
  /** The platform doesn't know it yet. */
  isNew: boolean;
  /** Its calls, whichever app is open when they are answered. */
  routes: AppRoutes;
  /** Asked after every wait. */
  isOpen(): boolean;
  /** Meanwhile no version can be restored or published. */
  isBuilding: boolean;
}

/** What one tab shows of an app. */
export interface TabView {
  node: HTMLElement;
  /** When the tab is selected, and when the app has changed under it. */
  refresh(): unknown;
  /** A build has begun or ended. */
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
