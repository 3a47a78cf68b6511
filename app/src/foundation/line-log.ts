/**
 * A log file with one JSON record a line, which says in `at` when it was written. Past its largest size the file drops
 * the older half of its lines, but none of the last week: undo and restore need those.
 */
import { mkdir, open, readFile, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { DAY_MS } from '../shared/durations.ts';
import { parsed } from '../shared/json-text.ts';
import { atomicWrite } from './atomic-write.ts';
import { isDiskFull, unlessMissing } from './file-errors.ts';
import { makeTurns } from './turns.ts';

const MOST_WAITING = 1000;
const NEEDED_MS = 7 * DAY_MS;
/** Past this size even lines that may be needed are dropped, because reading the log would take seconds. */
const MOST_BYTES = 100 * 1024 * 1024;

export function openLineLog(file: string, largest: number) {
  const turns = makeTurns<'log'>();
  /** Lines that didn't fit on a full disk, and are written with the next record that fits. */
  let waiting: string[] = [];
  /** The size at which old lines are dropped. */
  let fullAt = largest;

  async function append(line: string) {
    waiting = [...waiting, line].slice(-MOST_WAITING);
    try {
      await write(waiting.join('\n'));
      waiting = [];
    } catch (failure) {
      if (isDiskFull(failure)) return;
      waiting.pop();
      throw failure;
    }
  }

  async function write(line: string) {
    await mkdir(dirname(file), { recursive: true, mode: 0o700 });
    // a failure is ignored: there is no log yet, or the log just stays long
    await dropOldLines().catch(() => {});
    const log = await open(file, 'a+', 0o600);
    try {
      // if a crash has cut off the last line, the new record needs a line of its own
      const { size } = await log.stat();
      const last = size ? (await log.read(Buffer.alloc(1), 0, 1, size - 1)).buffer.toString() : '\n';
      await log.appendFile(`${last === '\n' ? '' : '\n'}${line}\n`);
    } finally {
      await log.close();
    }
  }

  async function dropOldLines() {
    const { size } = await stat(file);
    if (size < fullAt) return;
    const lines = (await readFile(file, 'utf8')).split('\n').filter(Boolean);
    const half = lines.slice(0, Math.floor(lines.length / 2));
    const needed = size < MOST_BYTES ? half.findIndex(isNeeded) : -1;
    const kept = `${lines.slice(needed < 0 ? half.length : needed).join('\n')}\n`;
    if (needed) await atomicWrite(file, kept, { overwrite: true });
    fullAt = Math.max(largest, Buffer.byteLength(kept) + largest / 2);
  }

  return {
    append: (record: object) => turns.take(['log'], () => append(JSON.stringify(record))),
    /** The whole log; empty if there is no log yet. Fails if the log can't be read. */
    async read() {
      const written = (await unlessMissing(turns.take(['log'], () => readFile(file)))) ?? Buffer.alloc(0);
      return waiting.length ? Buffer.concat([written, Buffer.from(`\n${waiting.join('\n')}\n`)]) : written;
    },
  };
}

function isNeeded(line: string): boolean {
  const { at } = Object(parsed(line));
  return new Date(at).getTime() > Date.now() - NEEDED_MS;
}

/** Reads from the end and parses each record only when asked for it. Skips lines that a crash has cut off. */
export function* newestFirst<Stored>(log: Buffer): Generator<Stored> {
  for (let end = log.length; end > 0;) {
    const lineBreak = log.lastIndexOf('\n', end - 1);
    const line = log.toString('utf8', lineBreak + 1, end);
    end = lineBreak;
    const record = parsed(line);
    if (record) yield record as Stored;
  }
}
