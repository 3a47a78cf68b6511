// The browser's own look at all that leaves it for a sealed origin. It also sees what no page's filter does, such as the
// requests of workers that no page owns.
import type { Connection } from './browser/pipe.ts';
import { unheard } from './browser/pipe.ts';
import type { Seal, Stop } from './types.ts';

export type LastGate = ReturnType<typeof makeLastGate>;

export function makeLastGate(connection: Promise<Connection>) {
  const framesOf = new Map<string, Set<string>>();
  const seals = new Map<string, Seal>();
  let isListening = false;
  let letGo: Promise<() => void> | undefined;

  /** One listener for all: with several, the first to say yes would let a request go. */
  async function listen() {
    if (isListening) return;
    isListening = true;
    const { browser } = await connection;
    browser.on('Fetch.requestPaused', ({ requestId, frameId, request, resourceType }) => {
      const isFree = mayLeave(frameId, { ...request, resourceType });
      unheard(
        isFree
          ? browser.send('Fetch.continueRequest', { requestId })
          : browser.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' }),
      );
    });
  }

  function mayLeave(frameId: string, request: Parameters<Seal['mayLeave']>[0]): boolean {
    const owner = [...framesOf].find(([, frames]) => frames.has(frameId))?.[0];
    if (owner && !seals.has(owner)) return true; // another page of ours that happens to be on the same site
    const judges = owner ? [seals.get(owner)!] : [...seals.values()];
    try {
      return judges.every((seal) => new URL(request.url).origin !== seal.origin || seal.mayLeave(request));
    } catch {
      return false;
    }
  }

  /** A killed app judges nothing any more, so no page may outlive it by a moment. */
  async function tie() {
    if (!seals.size) {
      const stop = letGo;
      letGo = undefined;
      return (await stop)?.();
    }
    letGo ??= connection.then(({ endTogether }) => endTogether());
    await letGo.catch((failure: unknown) => {
      letGo = undefined;
      throw failure;
    });
  }

  async function watch() {
    const { browser } = await connection;
    const patterns = [...seals.values()].map(({ origin }) => ({ urlPattern: `${origin}/*` }));
    await (patterns.length ? browser.send('Fetch.enable', { patterns }) : browser.send('Fetch.disable'));
  }

  return {
    /** Tells whose requests these are, for as long as the page lives. */
    know(page: string, frames: Set<string>): Stop {
      framesOf.set(page, frames);
      return () => {
        framesOf.delete(page);
        if (seals.delete(page)) unheard(Promise.all([watch(), tie()]));
      };
    },
    async seal(page: string, seal: Seal) {
      seals.set(page, seal);
      await listen();
      await Promise.all([watch(), tie()]);
    },
  };
}
