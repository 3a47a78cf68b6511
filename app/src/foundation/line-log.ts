/** A log file with one JSON record a line. Past its largest size the file keeps the newer half of its lines. */
import { mkdir, open, readFile, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { parsed } from '../shared/json-text.ts';
import { atomicWrite } from './atomic-write.ts';
import { isDiskFull, unlessMissing } from './file-errors.ts';
import { makeTurns } from './turns.ts';

const MOST_WAITING = 1000;

export function openLineLog(file: string, largest: number) {
  const turns = makeTurns<'log'>();
  /** Lines that didn't fit on a full disk, and are written with the next record that fits. */
  let waiting: string[] = [];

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
    await keepNewerHalf().catch(() => {});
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

  async function keepNewerHalf() {
    if ((await stat(file)).size < largest) return;
    const lines = (await readFile(file, 'utf8')).split('\n').filter(Boolean);
    await atomicWrite(file, `${lines.slice(Math.floor(lines.length / 2)).join('\n')}\n`, { overwrite: true });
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
