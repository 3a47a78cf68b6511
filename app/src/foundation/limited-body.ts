import { setImmediate as nextTurn } from 'node:timers/promises';

interface BodyOptions {
  /** The longest wait for the next piece. The whole transfer has no time limit. */
  idleTimeoutMs?: number;
  onProgress?(received: number): void;
}

const IDLE_MS = 30_000;
const BYTES_AT_ONCE = 2 * 1024 * 1024;

/** Waits until an answer begins. Fails with a "TimeoutError" if that takes longer than `ms`. Its body may take any time. */
export async function answerInTime(
  ask: (signal: AbortSignal) => Promise<Response>,
  signal?: AbortSignal,
  ms = IDLE_MS,
): Promise<Response> {
  const silence = new AbortController();
  const stalled = () => silence.abort(new DOMException('transfer stalled', 'TimeoutError'));
  const deadline = setTimeout(stalled, ms);
  try {
    return await ask(signal ? AbortSignal.any([signal, silence.signal]) : silence.signal);
  } finally {
    clearTimeout(deadline);
  }
}

/** Reads a response's body. Fails with `too_large` over `limit` bytes, with a "TimeoutError" if it stalls. */
export async function readBodyLimited(
  response: Response,
  limit: number,
  { idleTimeoutMs, onProgress }: BodyOptions = {},
): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let received = 0;
  for await (const piece of piecesOf(response, limit, idleTimeoutMs)) {
    received += piece.byteLength;
    pieces.push(piece);
    onProgress?.(received);
  }
  return joined(pieces, received);
}

/** The pieces of a response's body as they arrive. Fails like `readBodyLimited`. */
export async function* piecesOf(response: Response, limit: number, idleTimeoutMs = IDLE_MS) {
  const reader = response.body?.getReader();
  try {
    if (Number(response.headers.get('content-length')) > limit) throw tooLarge(limit);
    let received = 0;
    while (reader) {
      const { done, value } = await unlessStalled(reader.read(), idleTimeoutMs);
      if (done) break;
      received += value.byteLength;
      if (received > limit) throw tooLarge(limit);
      yield value;
    }
  } finally {
    // `cancel` isn't awaited, since a dead connection may never confirm the cancelling
    reader?.cancel().catch(() => {});
    reader?.releaseLock();
  }
}

/** Joins the pieces with pauses, so that a long video doesn't block the process. */
async function joined(pieces: Uint8Array[], length: number): Promise<Buffer> {
  const whole = Buffer.allocUnsafe(length);
  let at = 0;
  let rested = 0;
  for (const piece of pieces) {
    if (at - rested > BYTES_AT_ONCE) {
      rested = at;
      await nextTurn();
    }
    whole.set(piece, at);
    at += piece.byteLength;
  }
  return whole;
}

function tooLarge(limit: number) {
  return Object.assign(new Error(`response exceeds ${limit} bytes`), { code: 'too_large' });
}

function unlessStalled<Piece>(reading: Promise<Piece>, ms: number): Promise<Piece> {
  return new Promise((resolve, reject) => {
    const stalled = () => reject(Object.assign(new Error('transfer stalled'), { name: 'TimeoutError' }));
    const deadline = setTimeout(stalled, ms);
    void reading.then(resolve, reject).finally(() => clearTimeout(deadline));
  });
}
