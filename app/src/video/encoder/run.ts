/** Runs ffmpeg or ffprobe, with progress and cancelling. */
import type { Readable } from 'node:stream';
import { recordCrash } from '../../foundation/crash-log.ts';
import { startProgram } from '../../foundation/process-tree.ts';

interface RunOptions {
  signal?: AbortSignal;
  /** Seconds of output written so far. */
  onProgress?(seconds: number): void;
  /** Called for each line of the program's log. */
  onLine?(line: string): void;
  /** The program's standard input. If the input fails, the run rejects with that failure. */
  input?: Readable;
  /** The time limit. If it is missing or 0, there is none. */
  timeoutMs?: number;
}

interface RunAnswer {
  code: 0;
  /** The last part of the program's error output. */
  stderr: string;
}

const KEPT_CHARACTERS = 24_000;
/** How long a cancelled encoder may take to end. Short, because nobody needs its unfinished file. */
const GRACE_MS = 200;

/** Statistics that an encoder prints even after a failure, and that would hide the reason of the failure. */
const STATISTICS = /^\[(libx264|aac) @ \w+\] (?!.*(error|fail|invalid))/i;

/** Lines in the encoder's log about an incomplete file. On a full disk the encoder may still end with code 0. */
const UNFINISHED = /Error (closing file|writing trailer)/;

export const cancelled = () => Object.assign(new Error('cancelled'), { cancelled: true });

export async function run(
  bin: string,
  args: string[],
  { signal, onProgress, onLine, input, timeoutMs = 0 }: RunOptions = {},
): Promise<RunAnswer> {
  if (signal?.aborted) throw cancelled();
  const leading = ['-hide_banner', '-nostdin', '-progress', 'pipe:1', '-nostats'];
  const progressLines = lines((line) => {
    const [, microseconds] = /^out_time_us=(\d+)$/.exec(line.trim()) ?? [];
    if (microseconds) onProgress?.(Number(microseconds) / 1_000_000);
  });
  const ownLines = lines((line) => onLine?.(line));
  let stderr = '';
  let failure: Error | undefined;

  const tree = startProgram(bin, [...leading, ...args], {
    input,
    graceMs: GRACE_MS,
    onOutput(text, { stream }) {
      if (stream === 'stdout') return progressLines(text);
      stderr = (stderr + text).slice(-KEPT_CHARACTERS);
      ownLines(text);
    },
  });
  const stop = (why: Error) => {
    failure ??= why;
    tree.killTree();
  };
  const cancel = () => stop(cancelled());
  signal?.addEventListener('abort', cancel);
  input?.on('error', stop);
  const limit = timeoutMs > 0 && setTimeout(() => stop(new Error('ffmpeg took too long')), timeoutMs);

  const { exitCode, startFailure } = await tree.ended;
  signal?.removeEventListener('abort', cancel);
  if (limit) clearTimeout(limit);
  ownLines('\n');
  failure ??= startFailure;
  if (failure) throw failure;
  if (exitCode === 0 && !UNFINISHED.test(stderr)) return { code: 0, stderr };
  const told = stderr.split('\n').filter((line) => line.trim() && !STATISTICS.test(line));
  const tail = told.slice(-6).join(' | ').slice(0, 900);
  const ended = new Error(`ffmpeg failed (${exitCode}): ${tail}`);
  recordCrash('process_gone', ended, { where: 'making a video' });
  throw Object.assign(ended, { stderr });
}

/** Returns what a short program prints. Rejects if the program fails. */
export async function printed(bin: string, args: string[], timeoutMs: number): Promise<string> {
  const most = 16 * 1024 * 1024;
  let [text, complaint, tooMuch] = ['', '', ''];
  const tree = startProgram(bin, args, {
    graceMs: GRACE_MS,
    onOutput(piece, { stream, bytes }) {
      if (stream === 'stderr') complaint = (complaint + piece).slice(0, 1000);
      else text += piece;
      if (bytes <= most) return;
      tooMuch = 'it prints too much';
      tree.killTree();
    },
  });
  const limit = setTimeout(() => {
    tooMuch = 'it took too long';
    tree.killTree();
  }, timeoutMs);
  const { exitCode, startFailure } = await tree.ended;
  clearTimeout(limit);
  if (exitCode === 0 && !tooMuch) return text;
  throw startFailure ?? new Error(tooMuch || complaint.trim() || `it ended with ${exitCode}`);
}

/** Calls `hear` for each complete line of a text that comes in pieces. */
function lines(hear: (line: string) => void) {
  let rest = '';
  return (piece: string) => {
    const all = (rest + piece).split(/\r?\n/);
    rest = all.pop() ?? '';
    all.forEach(hear);
  };
}
