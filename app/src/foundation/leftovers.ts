// What a kill of the app would leave behind is noted while it lasts, and the next start clears it up.
import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { unlessMissing } from './file-errors.ts';
import { readJson } from './json-file.ts';

export interface Note<Facts> {
  /** In place of what it said before. */
  write(facts: Facts): void;
  /** Nothing is left to clear up. */
  drop(): void;
}

let folder = '';
/** Tells the notes of this launch from those of earlier ones. */
let launch = '';
let count = 0;

/** Until then nothing is noted. Touches no file. */
export function openLeftovers(profileFolder: string) {
  folder = join(profileFolder, 'leftovers');
  launch = randomUUID();
}

/**
 * One kind of leftover, which joins `kindsOfLeftovers` in `main.ts`. `clearUp` gets what an earlier launch noted, perhaps
 * twice; when it fails, the next start tries again.
 */
export function leftovers<Facts>(kind: string, clearUp: (facts: Facts) => Promise<unknown>) {
  async function clearOne(file: string) {
    const facts = readJson(file);
    if (facts !== undefined && file.endsWith('.json')) await clearUp(facts as Facts);
    await rm(file, { force: true });
  }
  const complain = (failure: unknown) => console.error(`leftovers, ${kind}: ${(failure as Error).message}`);

  return {
    /** Never fails: a full disk is no reason to hold the work up. */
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

    /** Never fails. */
    async clear() {
      const names = (await unlessMissing(readdir(folder)).catch(complain)) ?? [];
      const earlier = names.filter((name) => name.startsWith(`${kind}.`) && !name.includes(launch));
      await Promise.all(earlier.map((name) => clearOne(join(folder, name)).catch(complain)));
    },
  };
}

/** Not flushed: it has to outlast this process only, and every write and command would wait for the disk. */
function writeNote(file: string, facts: unknown) {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(`${file}.tmp`, JSON.stringify(facts), { mode: 0o600 });
  renameSync(`${file}.tmp`, file);
}
