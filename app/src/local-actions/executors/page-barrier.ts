/** A page from a file loads what it likes from outside, until it has read a file as data. From then on it sends nothing. */
import { setTimeout as pause } from 'node:timers/promises';
import { readBodyLimited } from '../../foundation/limited-body.ts';
import type { RelayedAnswer, RelayedRequest } from '../../shell/index.ts';

const LARGEST_ANSWER = 30 * 1024 * 1024;
/** A library that is on its way brings redirects, fonts and further scripts after it. The data waits for them. */
const HOLD = { quietMs: 150, mostMs: 3000 };

/** By what the browser wants a file for. A script or a sheet can be made to tell what another kind of file holds. */
const ONLY_SHOWN = new Map([
  ['script', /\.[cm]?js$/i],
  ['style', /\.css$/i],
  ...['image', 'font', 'audio', 'video'].map((use) => [use, /^/] as const),
]);

/** `use` is the request's destination; `place` is where its address really leads. */
export const isReadAsData = (use: string, place: string) => !ONLY_SHOWN.get(use)?.test(place);

/** `signal` ends what is still being fetched. */
export function makeBarrier(signal: AbortSignal) {
  let isClosed = false;
  let closing: Promise<void> | undefined;
  let underWay = 0;
  let lastAt = 0;

  async function closeWhenQuiet() {
    const since = (lastAt = performance.now());
    const isBusy = () => underWay > 0 || performance.now() - lastAt < HOLD.quietMs;
    while (isBusy() && performance.now() - since < HOLD.mostMs) await pause(25);
    isClosed = true;
  }

  return {
    isClosed: () => isClosed,
    /** The page may have the data once this has resolved. */
    close: () => (closing ??= closeWhenQuiet()),
    /** Resolves when no data is held back. */
    released: async () => closing,

    async relay(address: string, request: RelayedRequest): Promise<RelayedAnswer> {
      underWay++;
      try {
        const answer = await fetch(address, { ...request, redirect: 'manual', signal });
        return {
          status: answer.status,
          headers: answer.headers,
          body: await readBodyLimited(answer, LARGEST_ANSWER),
        };
      } finally {
        underWay--;
        lastAt = performance.now();
      }
    },
  };
}
