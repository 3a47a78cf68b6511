// Loads the crawler into a JavaScript context without access to files, processes or modules. Each capture gets a new
// context, so that nothing remains of earlier captures.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { createContext, runInContext } from 'node:vm';
import type { CrawlerCore } from './core/start.ts';
import type * as functions from './core/page/functions.ts';

export interface LoadedCore extends CrawlerCore {
  page: typeof functions;
  /** Whether a function is one of the crawler's own. Only these may run in the captured pages. */
  permits(func: unknown): boolean;
}

const SOURCES = ['capture-page.js', 'capture-core.js'];

export async function loadCore(buildFolder: string): Promise<LoadedCore> {
  const sources = await Promise.all(SOURCES.map((file) => readFile(join(buildFolder, file), 'utf8')));
  const surroundings = createContext({
    ...{ console, setTimeout, clearTimeout, URL, URLSearchParams, FormData, Blob, fetch, atob, btoa },
    ...{ TextEncoder, TextDecoder, AbortController },
  }) as { crawlerCore: CrawlerCore } & typeof functions;
  for (const [at, source] of sources.entries())
    runInContext(source, surroundings, { filename: `switching/${SOURCES[at]}` });
  return {
    ...surroundings.crawlerCore,
    page: surroundings,
    permits: (func) => typeof func === 'function' && sources.some((source) => source.includes(String(func))),
  };
}
