// Notes on the disk about temporary files and running processes. If the app is killed, its next start clears them up.
import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { unlessMissing } from './file-errors.ts';
import { readJson } from './json-file.ts';

export interface Note<Facts> {
  /** Replaces the note's content. */
  write(facts: Facts): void;
  /** Removes the note: nothing is left to clear up. */
  drop(): void;
}

let folder = '';
/** An id that distinguishes the notes of this launch from those of earlier launches. */
let launch = '';
let count = 0;

/** Sets the folder for the notes. Call it before the first `note`. Touches no file. */
export function openLeftovers(profileFolder: string) {
  folder = join(profileFolder, 'leftovers');
  launch = randomUUID();
}

/**
 * One kind of leftover; add the kind to `kindsOfLeftovers` in `main.ts`. `clearUp` is called with each note of an
 * earlier launch, perhaps more than once. If it fails, the next start tries again.
 */
export function leftovers<Facts>(kind: string, clearUp: (facts: Facts) => Promise<unknown>) {
  async function clearOne(file: string) {
    const facts = readJson(file);
    if (facts !== undefined && file.endsWith('.json')) await clearUp(facts as Facts);
    await rm(file, { force: true });
  }
  const complain = (failure: unknown) => console.error(`leftovers, ${kind}: ${(failure as Error).message}`);

  return {
    /** Stores a note. Never fails: a full disk must not stop the work that the note is about. */
    note(facts: Facts): Note<Facts> {
      if (!folder) return { write() {}, drop() {} };
      const file = join(folder, `${kind}.${launch}.${count++}.json`);
      const orComplain = (step: () => void) => {
        try {
          step();
        } catch (failure) {
          complain(failure);
        }
      };
      const write = (next: Facts) => orComplain(() => writeNote(file, next));
      write(facts);
      return { write, drop: () => orComplain(() => rmSync(file, { force: true })) };
    },

    /** Clears up what earlier launches have noted. Never fails. */
    async clear() {
      const names = (await unlessMissing(readdir(folder)).catch(complain)) ?? [];
      const earlier = names.filter((name) => name.startsWith(`${kind}.`) && !name.includes(launch));
      await Promise.all(earlier.map((name) => clearOne(join(folder, name)).catch(complain)));
    },
  };
}

/** Writes a note that must survive this process, but no power cut: flushing the disk would slow down every write. */
function writeNote(file: string, facts: unknown) {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(`${file}.tmp`, JSON.stringify(facts), { mode: 0o600 });
  renameSync(`${file}.tmp`, file);
}
