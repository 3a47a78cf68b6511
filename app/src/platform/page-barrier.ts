/**
 * A page that works here with the owner's files loads what it likes from outside, until it has been given one of them.
 * From then on nobody but this app answers it, and the platform where the page may use it.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { readBodyLimited } from '../foundation/limited-body.ts';
import { isPrivateHost } from '../foundation/public-host.ts';
import type { RelayedAnswer, RelayedRequest } from '../shell/index.ts';
import { requestOutside } from './request.ts';

export interface BarrierOptions {
  /** Ends what is still being fetched. */
  signal: AbortSignal;
  largestAnswer: number;
  /** A library that is on its way brings redirects, fonts and further scripts after it. The file waits for them, at most so long. */
  holdMs: number;
  /** May be asked for still, without a body. */
  isPlatformFile?(address: string): boolean;
}

export type Barrier = ReturnType<typeof makeBarrier>;

const QUIET_MS = 150;
/** An outside answer has to begin in time; its body may take as long as it keeps coming. */
const UNANSWERED_MS = 30_000;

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
    /** Whether an address outside of this app may still be asked. */
    mayPass,
    /** The page may have the file once this has resolved. */
    close: () => (closing ??= closeWhenQuiet()),
    /** Resolves when no file is held back. */
    released: async () => closing,

    async relay(address: string, request: RelayedRequest): Promise<RelayedAnswer> {
      if (!mayPass(address) || (isClosed && request.method !== 'GET'))
        throw new Error('the page was given a file of the owner');
      underWay++;
      const silence = new AbortController();
      const deadline = setTimeout(() => silence.abort(), UNANSWERED_MS);
      try {
        const patience = AbortSignal.any([signal, silence.signal]);
        const answer = await requestOutside(address, {
          ...request,
          follow: false,
          signal: patience,
          staysOutside: !isPrivateHost(new URL(address).hostname), // else its page was allowed to ask here
        });
        clearTimeout(deadline);
        return {
          status: answer.status,
          headers: answer.headers,
          body: await readBodyLimited(answer, largestAnswer),
        };
      } finally {
        clearTimeout(deadline);
        underWay--;
        lastAt = performance.now();
      }
    },
  };
}
