// The facts that the loader of an installation hands to the version of the app that it starts (the payload). An
// installed loader never changes, yet starts every later version, so nothing here may be renamed or removed.

export interface HeldLock {
  /**
   * Calls `onSecondLaunch` for each further launch of the app, and at once for those since the lock was taken. The
   * returned function releases the lock.
   */
  takeOver(onSecondLaunch: (args: string[]) => void): () => void;
}

export interface LoaderRecord {
  loader_version: number;
  bundled_version: string;
  updates_root: string;
  running: { source: 'update' | 'bundled'; version: string; dir?: string };
  /** Why no downloaded update runs; empty if one does. */
  skipped: string;
  /** The installation's folder, with the packages that updates don't contain. */
  installation: string;
  lock: HeldLock;
}

declare global {
  var __qvLoader: LoaderRecord | undefined;
}

/** The facts from the loader. Undefined in a checkout, which starts without a loader. */
export const loaderRecord = () => globalThis.__qvLoader;
