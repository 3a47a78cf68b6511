// Saves the studio's work on the platform, shortly after each change. Only one write runs at a time. A write never
// replaces what another window or device has saved meanwhile.
import { refusalOf } from '../kits/making/generation.ts';

export type CopyStatus =
  | 'loading'
  /** Nothing was saved yet. */
  | 'empty'
  /** Earlier work is saved and can be resumed. */
  | 'previous'
  | 'load-error'
  | 'pending'
  | 'saving'
  | 'saved'
  | 'error'
  /** The platform holds a newer copy. */
  | 'conflict';

const PAUSE_MS = 700;

interface CopyDoor {
  /** Writes the text and returns its new revision. Fails with status 409 if the platform holds another `revision`. */
  write(revision: number, text: string): Promise<number>;
  /** Reads the platform's copy: its revision, and a function that tells whether the copy has a given text. */
  read(): Promise<{ revision: number; holds(text: string): boolean }>;
  /** The present work as it would be saved. */
  snapshot(): string;
  onStatus(): void;
}

export function cloudCopy({ write, read, snapshot, onStatus }: CopyDoor) {
  let status: CopyStatus = 'loading';
  let revision = 0;
  let saved = '';
  /** The last text whose write failed. If only the answer was lost, the platform holds this text. */
  let tried = '';
  let isReady = false;
  let hasLeft = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let writing: Promise<void> | undefined;

  function become(next: CopyStatus) {
    if (status === next) return;
    status = next;
    onStatus();
  }

  /** Writes the work if it has changed, but not before it is loaded or while the owner must choose between versions. */
  function flush(): Promise<void> {
    clearTimeout(timer);
    if (writing || !isReady || status === 'conflict') return writing ?? Promise.resolve();
    const text = snapshot();
    if (text === saved) {
      if (status === 'pending' || status === 'error') become('saved');
      return Promise.resolve();
    }
    become('saving');
    writing = send(text).then((isWritten) => {
      writing = undefined;
      if (isWritten) return snapshot() === saved ? become('saved') : flush();
    });
    return writing;
  }

  async function send(text: string) {
    try {
      revision = await writeOver(text);
      [saved, tried] = [text, ''];
      return true;
    } catch (failure) {
      const isConflict = refusalOf(failure).status === 409;
      if (!isConflict) tried = text;
      become(isConflict ? 'conflict' : 'error');
      return false;
    }
  }

  /** Writes the text, also over an earlier write of our own whose answer was lost. */
  async function writeOver(text: string) {
    try {
      return await write(revision, text);
    } catch (failure) {
      const held = tried && refusalOf(failure).status === 409 && (await read().catch(() => undefined));
      if (!held || !held.holds(tried)) throw failure;
      return write(held.revision, text);
    }
  }

  return {
    get status() {
      return status;
    },
    get isReady() {
      return isReady;
    },
    /** Call this while earlier work is loaded: nothing is written until `begin` is called. */
    loading() {
      isReady = false;
      become('loading');
    },
    failed: () => become('load-error'),
    /** Starts saving changes. `at` is the revision under which the platform holds the work as it is now. */
    begin(at: number, next: CopyStatus) {
      [revision, saved, isReady] = [at, snapshot(), true];
      become(next);
    },
    /** Call this when the work has changed, or may have. */
    touch() {
      if (!isReady) return;
      if (status !== 'conflict') become(writing ? 'saving' : 'pending');
      clearTimeout(timer);
      if (hasLeft) void flush();
      else timer = setTimeout(flush, PAUSE_MS);
    },
    flush,
    /** Replaces the platform's copy with the owner's present work, as the owner has decided. */
    async keepMine() {
      try {
        ({ revision } = await read());
      } catch {
        return; // if reading fails, the conflict stays
      }
      status = 'pending';
      saved = '';
      await flush();
    },
    /** Call this when the screen is left: from then on each change is written at once. */
    leave() {
      hasLeft = true;
      void flush();
    },
    /**
     * Waits for the write under way. Then returns what `takeOver` needs to save the rest; undefined if everything is
     * saved.
     */
    async unsaved() {
      while (writing) await writing;
      return isReady && snapshot() !== saved ? { revision, saved, status } : undefined;
    },
    /** Saves the work that an earlier visit to the screen left unsaved. `snapshot` must already return this work. */
    takeOver(from: { revision: number; saved: string; status: CopyStatus }) {
      ({ revision, saved } = from);
      isReady = true;
      become(from.status === 'conflict' ? 'conflict' : 'pending');
      if (status === 'pending') void flush();
    },
  };
}
