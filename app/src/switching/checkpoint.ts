// Stores a capture's progress on disk, so that the capture can continue after a restart. Each owner has one file for
// each platform, which is written after every step of the crawl.
import { createHash } from 'node:crypto';
import { chmod, mkdir, readFile, rename, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { unlessMissing } from '../foundation/file-errors.ts';
import { setAside } from '../foundation/json-file.ts';
import type { CrawlRecord } from './core/crawl-record.ts';
import type { Fields } from './core/host.ts';

const SCHEMA = 1;
const MOST_BYTES = 8_000_000;

export async function openCheckpoint(folder: string, identity: string) {
  const key = createHash('sha256').update(identity).digest('hex');
  const file = join(folder, `${key}.json`);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const value = await read(file);
  const crawl = value['switching_state'] as CrawlRecord | undefined;
  // after a restart the owner has to sign in to the application again before the crawl continues
  if (crawl) Object.assign(crawl, { status: 'paused', pause_reason: 'restart', windowId: null, tabId: null });
  let last: Promise<unknown> = Promise.resolve();

  function write(): Promise<void> {
    const text = JSON.stringify(value);
    if (Buffer.byteLength(text) > MOST_BYTES) return Promise.reject(new Error('checkpoint_too_large'));
    const written = last.then(async () => {
      await writeFile(`${file}.tmp`, text, { mode: 0o600, flush: true });
      await chmod(`${file}.tmp`, 0o600);
      await rename(`${file}.tmp`, file);
    });
    last = written.catch(() => {});
    return written;
  }

  return {
    async get(keys: string[]): Promise<Fields> {
      return structured(
        Object.fromEntries(keys.filter((one) => one in value).map((one) => [one, value[one]])),
      );
    },
    set(patch: Fields) {
      Object.assign(value, structured(patch));
      return write();
    },
    remove(keys: string | string[]) {
      for (const one of [keys].flat()) delete value[one];
      return write();
    },
    flush: async () => void (await last),
  };
}

/** Copies the values by JSON, because objects from the crawler belong to another JavaScript context. */
const structured = (value: Fields) => JSON.parse(JSON.stringify(value)) as Fields;

/** Reads a stored capture. Sets a damaged or huge file aside and returns an empty record. Throws if reading fails. */
async function read(file: string): Promise<Fields> {
  const found = await unlessMissing(stat(file));
  if (!found) return { schema: SCHEMA };
  if (found.size <= MOST_BYTES) {
    const text = await readFile(file, 'utf8');
    try {
      const value = JSON.parse(text) as Fields | null;
      if (value?.['schema'] === SCHEMA) return value;
    } catch {
      // the file is damaged and is set aside below
    }
  }
  setAside(file);
  return { schema: SCHEMA };
}
