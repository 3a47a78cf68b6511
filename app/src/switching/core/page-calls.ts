// How the crawler runs its functions inside the captured pages.
import type { Crawl } from './crawl-record.ts';
import type { CaptureHost, FrameResult, PageFunction } from './host.ts';
import type * as functions from './page/functions.ts';
import { hideEverywhere } from './secrets.ts';

/** The build gives each of them a text of its own, which the crawler's surroundings hold under its name. */
export const page = globalThis as unknown as typeof functions;

const INJECT_MS = 45_000;

/** After these a page that had come to rest may move again. */
const STIRRING = ['swClick', 'swGridScroll', 'swDismissOverlay', 'swFillForm', 'swClearFill'];

export type PageCalls = ReturnType<typeof makePageCalls>;

export function makePageCalls(crawl: Crawl, host: CaptureHost) {
  /** Time out of sight doesn't count: some pages do nothing meanwhile. */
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
      await host.untilInSight();
      if (Date.now() - before < 1000)
        throw new Error(
          `${name || 'inject'}: the page never answered (is site access granted for this site?)`,
        );
    }
  }

  async function run(func: PageFunction, args: unknown[], target: object, world?: 'MAIN') {
    const tabId = crawl.now.tabId ?? '';
    if (STIRRING.includes(func.name)) calls.stirred++;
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
    /** How often something was done that a page may answer by moving. */
    stirred: 0,
    /** In one frame, the top document when none is named. */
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
     * Before a picture is taken, and before anything goes up that the page may have received with it. Where it fails, the
     * page itself mustn't go up. Answers whether there are any.
     */
    async coverSecrets(): Promise<boolean> {
      const frames = await execAllFrames(page.swShownSecrets);
      const found = frames.flatMap(({ result }) => result ?? []);
      calls.words = hideEverywhere(found);
      return found.length > 0;
    },
    /** Those secrets of the page that was looked at last that are words like others. What it sends and receives holds them too. */
    words: [] as string[],
  };
  return calls;
}
