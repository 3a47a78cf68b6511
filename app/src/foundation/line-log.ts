/**
 * A log file with one JSON record a line, which says in `at` when it was written. Past its largest size the file drops
 * the older half of its lines. It keeps all lines of the last week, which undo and restore need, unless more than
 * `MOST_BYTES` would remain.
 */
import { createReadStream } from 'node:fs';
import { mkdir, open, readFile, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { createInterface } from 'node:readline';
import { DAY_MS } from '../shared/durations.ts';
import { parsed } from '../shared/json-text.ts';
import { atomicWrite, flushFile } from './atomic-write.ts';
import { isDiskFull, unlessMissing } from './file-errors.ts';
import { makeTurns } from './turns.ts';

const MOST_WAITING = 1000;
const NEEDED_MS = 7 * DAY_MS;
/** Past this size even lines of the last week are dropped, because reading the log would take seconds. */
const MOST_BYTES = 100 * 1024 * 1024;
/** How much of the log is read at once. */
const PIECE_BYTES = 256 * 1024;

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
    // not awaited, since actions wait for their record. If it fails, only a power cut in this minute can do harm
    void flushFile(file).catch(() => {});
  }

  async function dropOldLines() {
    const { size } = await stat(file);
    if (size < fullAt) return;
    // usually the first line is from the last week, so that no line can be dropped; reading a long log each time would
    // block the whole app
    if (size < MOST_BYTES && isNeeded(await firstLine())) return void (fullAt = size + largest / 2);
    const lines = (await readFile(file, 'utf8')).split('\n').filter(Boolean);
    const half = Math.floor(lines.length / 2);
    const needed = lines.slice(0, half).findIndex(isNeeded);
    let kept = `${lines.slice(needed < 0 ? half : needed).join('\n')}\n`;
    if (kept.length > MOST_BYTES) kept = `${lines.slice(half).join('\n')}\n`;
    await atomicWrite(file, kept, { overwrite: true });
    fullAt = Math.max(largest, kept.length * 1.5);
  }

  async function firstLine(): Promise<string> {
    const input = createReadStream(file);
    try {
      for await (const line of createInterface({ input })) return line;
      return '';
    } finally {
      input.destroy();
    }
  }

  return {
    append: (record: object) => turns.take(['log'], () => append(JSON.stringify(record))),
    /**
     * The lines, the newest first; none if there is no log yet. Reads the file from its end, in pieces, so that new
     * lines are found at once in a long log. Fails if the log can't be read.
     */
    async *newestFirst(): AsyncGenerator<Buffer> {
      const { log, size, unwritten } = await turns.take(['log'], async () => {
        const found = await unlessMissing(open(file));
        return { log: found, size: (await found?.stat())?.size ?? 0, unwritten: waiting.toReversed() };
      });
      try {
        for (const line of unwritten) yield Buffer.from(line);
        let rest = Buffer.alloc(0);
        for (let at = size; log && at > 0;) {
          // reads twice as much each time until it has the beginning of a long line
          const piece = Buffer.alloc(Math.min(at, Math.max(PIECE_BYTES, rest.length)));
          at -= piece.length;
          await log.read(piece, 0, piece.length, at);
          rest = Buffer.concat([piece, rest]);
          for (let end = rest.lastIndexOf('\n'); end >= 0; end = rest.lastIndexOf('\n')) {
            yield rest.subarray(end + 1);
            rest = rest.subarray(0, end);
          }
        }
        yield rest;
      } finally {
        await log?.close();
      }
    },
  };
}

function isNeeded(line: string): boolean {
  const { at } = Object(parsed(line));
  return new Date(at).getTime() > Date.now() - NEEDED_MS;
}
