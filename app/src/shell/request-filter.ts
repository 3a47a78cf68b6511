// Filters the requests of sealed pages, which may send only the requests that a `Seal` allows. Works for the whole
// browser, and so also sees requests that the filters of single pages miss, such as those of shared workers.
import type { Connection } from './browser/pipe.ts';
import { unheard } from './browser/pipe.ts';
import type { Seal, Stop } from './types.ts';

/** How long a closed page's requests are still filtered: its workers and frames, or a busy page itself, may run on. */
const MOST_OUTLIVING_MS = 10_000;

export type RequestFilter = ReturnType<typeof makeRequestFilter>;

export function makeRequestFilter(connection: Promise<Connection>) {
  const framesOf = new Map<string, Set<string>>();
  const seals = new Map<string, Seal>();
  let isListening = false;
  let stopEndTogether: Promise<() => void> | undefined;

  /** Starts to judge requests. There must be only one listener: the first that allows a request sends it. */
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
    // a page whose requests aren't filtered may send any, even to the site of a page whose requests are filtered
    if (owner && !seals.has(owner)) return true;
    const judges = owner ? [seals.get(owner)!] : [...seals.values()];
    try {
      return judges.every((seal) => new URL(request.url).origin !== seal.origin || seal.mayLeave(request));
    } catch {
      return false;
    }
  }

  /** While any page is filtered, makes the browser end at once if this process is killed: the filter would end too. */
  async function updateEndTogether() {
    if (!seals.size) {
      const stop = stopEndTogether;
      stopEndTogether = undefined;
      return (await stop)?.();
    }
    stopEndTogether ??= connection.then(({ endTogether }) => endTogether());
    await stopEndTogether.catch((failure: unknown) => {
      stopEndTogether = undefined;
      throw failure;
    });
  }

  async function watch() {
    const { browser } = await connection;
    const patterns = [...seals.values()].map(({ origin }) => ({ urlPattern: `${origin}/*` }));
    await (patterns.length ? browser.send('Fetch.enable', { patterns }) : browser.send('Fetch.disable'));
  }

  return {
    /** Registers a page's frames, to recognise its requests. Call the returned function when the page is closed. */
    know(page: string, frames: Set<string>): Stop {
      framesOf.set(page, frames);
      return () => {
        framesOf.delete(page);
        if (!seals.has(page)) return;
        const forget = () => {
          seals.delete(page);
          unheard(Promise.all([watch(), updateEndTogether()]));
        };
        setTimeout(forget, MOST_OUTLIVING_MS).unref();
      };
    },
    async seal(page: string, seal: Seal) {
      seals.set(page, seal);
      await listen();
      await Promise.all([watch(), updateEndTogether()]);
    },
  };
}
