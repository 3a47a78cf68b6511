// What the loader of an installation leaves for the payload that it starts. An installed loader never changes and meets
// every later payload, so nothing here may be renamed or taken away.

export interface HeldLock {
  /** Also tells the second launches that came before. Answers what gives the profile free. */
  takeOver(onSecondLaunch: (args: string[]) => void): () => void;
}

export interface LoaderRecord {
  loader_version: number;
  bundled_version: string;
  updates_root: string;
  running: { source: 'update' | 'bundled'; version: string; dir?: string };
  /** Why no staged payload runs; empty when one does. */
  skipped: string;
  /** The installation's folder, with the packages that no payload carries. */
  installation: string;
  lock: HeldLock;
}

declare global {
  var __qvLoader: LoaderRecord | undefined;
}

/** Undefined in a checkout, which no loader starts. */
export const loaderRecord = () => globalThis.__qvLoader;
