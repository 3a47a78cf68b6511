// Loads a document and reads it into blocks, in a thread with limits, so that no file can block or crash the app.
import { Worker } from 'node:worker_threads';
import { makeTurns } from '../../foundation/turns.ts';
import { currentLang } from '../../settings/main-words.ts';
import { cut } from '../../shared/cut.ts';
import {
  fileEnding,
  isDrawn,
  type DocumentBlocks,
  type DocumentContent,
  type DrawnEnding,
} from '../../shared/document-blocks.ts';
import { messageOf } from '../../shared/error-mark.ts';
import type { NotFetched } from '../../shared/records/media.ts';

type ReadFile = (url: string) => Promise<{ ok: true; body: Buffer } | ({ ok: false } & NotFetched)>;

/** The input of the thread that reads a document. */
export interface Reading {
  bytes: Uint8Array;
  extension: DrawnEnding;
  language: string;
}

const usualThread = {
  /** The built worker, which lies beside the built main process. */
  program: new URL('document-worker.mjs', import.meta.url),
  memoryMb: 512,
  timeMs: 20_000,
};

export function documentReader(readFile: ReadFile, thread = usualThread) {
  const turns = makeTurns();
  return {
    /** Opens a document. `name` is the download's file name, needed when the address has no file ending. */
    async open(url: string, name = ''): Promise<DocumentBlocks> {
      const extension = fileEnding(url, name);
      if (!isDrawn(extension)) return { ok: false, status: 'no_view' };
      const file = await readFile(url);
      if (!file.ok) return file;
      try {
        // one document at a time, so that the memory limit holds for all of them together
        const reading = { bytes: file.body, extension, language: currentLang() };
        const content = await turns.take(['thread'], () => inThread(reading, thread));
        return content.blocks.length ? { ok: true, ...content } : { ok: false, status: 'no_view' };
      } catch (failure) {
        return { ok: false, status: 'no_view', reason: cut(messageOf(failure), 160) };
      }
    },
  };
}

async function inThread(reading: Reading, { program, memoryMb, timeMs }: typeof usualThread) {
  const { buffer, length } = reading.bytes;
  const worker = new Worker(program, {
    workerData: reading,
    // the memory is handed over instead of copied, unless it also contains other buffers
    transferList: buffer instanceof ArrayBuffer && buffer.byteLength === length ? [buffer] : [],
    resourceLimits: { maxOldGenerationSizeMb: memoryMb },
  });
  let deadline: NodeJS.Timeout | undefined;
  try {
    return await new Promise<DocumentContent>((resolve, reject) => {
      deadline = setTimeout(() => reject(new Error('reading took too long')), timeMs);
      worker.on('message', resolve).on('error', reject);
    });
  } finally {
    clearTimeout(deadline);
    await worker.terminate();
  }
}
