/**
 * Keeps a page from sending the owner's files to the internet. Until it gets the first file, it may load anything from
 * outside. After that it gets answers only from this app, and from the platform for the addresses that `isPlatformFile`
 * allows.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { answerInTime, readBodyLimited } from '../foundation/limited-body.ts';
import { isPrivateHost } from '../foundation/public-host.ts';
import type { RelayedAnswer, RelayedRequest } from '../shell/index.ts';
import { requestOutside } from './request.ts';

interface BarrierOptions {
  /** Aborts the page's running requests. */
  signal: AbortSignal;
  largestAnswer: number;
  /** The longest time for which the owner's first file is held back until the page's running requests have ended. */
  holdMs: number;
  /** Whether a page that has got a file of the owner may still read this address of the platform, by GET only. */
  isPlatformFile?(address: string): boolean;
}

const QUIET_MS = 150;

export function makeBarrier({ signal, largestAnswer, holdMs, isPlatformFile }: BarrierOptions) {
  let isClosed = false;
  let closing: Promise<void> | undefined;
  let underWay = 0;
  let lastAt = 0;

  async function closeWhenQuiet() {
    const since = (lastAt = performance.now());
    const isBusy = () => underWay > 0 || performance.now() - lastAt < QUIET_MS;
    while (isBusy() && performance.now() - since < holdMs) await pause(25);
    isClosed = true;
  }

  const mayPass = (address: string) => !isClosed || isPlatformFile?.(address) === true;

  return {
    isClosed: () => isClosed,
    /** Whether an address outside this app may be requested. */
    mayPass,
    /** Closes the barrier once running requests have ended, or after `holdMs`. Then the page may get its first file. */
    close: () => (closing ??= closeWhenQuiet()),
    /** Resolves when no file is held back by this barrier. */
    released: async () => closing,

    async relay(address: string, request: RelayedRequest): Promise<RelayedAnswer> {
      if (!mayPass(address) || (isClosed && request.method !== 'GET'))
        throw new Error('the page was given a file of the owner');
      // a private address reaches this line only if it was allowed for this page before
      const staysOutside = !isPrivateHost(new URL(address).hostname);
      underWay++;
      try {
        const answer = await answerInTime(
          (timed) => requestOutside(address, { ...request, follow: false, signal: timed, staysOutside }),
          signal,
        );
        return {
          status: answer.status,
          headers: answer.headers,
          body: await readBodyLimited(answer, largestAnswer),
        };
      } finally {
        underWay--;
        lastAt = performance.now();
      }
    },
  };
}
