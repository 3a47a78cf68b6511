// Runs the crawler's functions inside the captured application's pages.
import type { Crawl } from './crawl-record.ts';
import type { CaptureHost, FrameResult, PageFunction } from './host.ts';
import type * as functions from './page/functions.ts';
import { hideEverywhere } from './known-secrets.ts';

/** The functions that can run in a page. The build makes them global, each with all code that it needs inside it. */
export const page = globalThis as unknown as typeof functions;

const INJECT_MS = 45_000;

/** The functions after which a page that had settled may change again. */
const MAY_CHANGE_PAGE = ['swClick', 'swGridScroll', 'swDismissOverlay', 'swFillForm', 'swClearFill'];

export type PageCalls = ReturnType<typeof makePageCalls>;

export function makePageCalls(crawl: Crawl, host: CaptureHost) {
  /** Waits for a page's answer, up to a time limit. Time in which the window is minimised doesn't count. */
  async function bounded<Result>(execution: Promise<Result>, name: string): Promise<Result> {
    const late = Symbol('late');
    for (;;) {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const limit = new Promise<typeof late>(
        (resolve) => (timer = setTimeout(() => resolve(late), INJECT_MS)),
      );
      const first = await Promise.race([execution, limit]).finally(() => clearTimeout(timer));
      if (first !== late) return first as Result;
      const before = Date.now();
      await host.untilNotMinimised();
      if (Date.now() - before < 1000)
        throw new Error(
          `${name || 'inject'}: the page never answered (is site access granted for this site?)`,
        );
    }
  }

  async function run(func: PageFunction, args: unknown[], target: object, world?: 'MAIN') {
    const tabId = crawl.now.tabId ?? '';
    if (MAY_CHANGE_PAGE.includes(func.name)) calls.possibleChanges++;
    return bounded(
      host.scripting.executeScript({ target: { tabId, ...target }, func, args, world }),
      func.name,
    );
  }

  const execAllFrames = async <Function extends PageFunction>(
    func: Function,
    args: Parameters<Function> | [] = [],
    world?: 'MAIN',
  ) => (await run(func, args, { allFrames: true }, world)) as FrameResult<Awaited<ReturnType<Function>>>[];

  const calls = {
    /** How many functions were run after which the page may have changed. */
    possibleChanges: 0,
    /** Runs a function in one frame of the page. Without `frameId` it runs in the top document. */
    async exec<Function extends PageFunction>(
      func: Function,
      args: Parameters<Function> | [] = [],
      frameId = 0,
    ): Promise<Awaited<ReturnType<Function>> | null> {
      const [first] = await run(func, args, frameId ? { frameIds: [frameId] } : {});
      return (first?.result ?? null) as Awaited<ReturnType<Function>> | null;
    },
    execAllFrames,
    /**
     * Finds the secrets that the page shows, to cover them in pictures and hide them in uploads. Returns whether there
     * are any. Call it before each picture and upload. If it throws, the page must not be uploaded.
     */
    async coverSecrets(): Promise<boolean> {
      const frames = await execAllFrames(page.swShownSecrets);
      const found = frames.flatMap(({ result }) => result ?? []);
      calls.words = hideEverywhere(found);
      return found.length > 0;
    },
    /** Secrets of the present page that are ordinary words, and so are hidden only in data of this page. */
    words: [] as string[],
  };
  return calls;
}
