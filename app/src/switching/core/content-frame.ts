// Finds the frame that contains the real content of a page. Many older applications have such a frame.
import { withoutFragment } from '../../shared/web-address.ts';
import type { Crawl } from './crawl-record.ts';
import type { FrameResult } from './host.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { PageRecord } from './page/record/collect-page.ts';
import { parseUrl } from './parse-url.ts';

export interface ContentFrame {
  frameId: number;
  url: string;
  meta: PageRecord | null;
}

export function makeContentFrames(crawl: Crawl, { execAllFrames }: PageCalls) {
  /** Finds a frame by its address, or else the largest one. Reloading the page gives the same frame a new `frameId`. */
  async function frameByUrl(url: string): Promise<{ frameId: number; url: string } | undefined> {
    const frames = await execAllFrames(page.swFrameInfo).catch(() => []);
    const inner = frames.filter(({ result }) => result && !result.top);
    const area = ({ result }: (typeof inner)[number]) => (result?.w ?? 0) * (result?.h ?? 0);
    const found =
      inner.find(({ result }) => result?.url === url) ??
      inner.find(({ result }) => withoutFragment(result?.url ?? '') === withoutFragment(url)) ??
      inner.reduce<(typeof inner)[number] | undefined>(
        (best, one) => (!best || area(one) > area(best) ? one : best),
        undefined,
      );
    return found?.result ? { frameId: found.frameId, url: found.result.url } : undefined;
  }

  /** The largest frame of a page, if it fills at least a quarter of the window. */
  async function contentFrame(
    record: PageRecord,
    frames: FrameResult<PageRecord>[],
  ): Promise<ContentFrame | null> {
    if (!crawl.now.settings.probeContentFrame) return null;
    const area = ({ rect: [, , width, height] }: PageRecord['frames'][number]) => width * height;
    const [largest] = record.frames.filter(area).sort((one, other) => area(other) - area(one));
    const { w = 1366, h = 900 } = record.viewport ?? {};
    if (!largest || area(largest) < (w * h) / 4) return null;
    const found = await frameByUrl(parseUrl(largest.src, record.url)?.href ?? largest.src);
    if (!found) return null;
    return { ...found, meta: frames.find(({ frameId }) => frameId === found.frameId)?.result ?? null };
  }

  return { frameByUrl, contentFrame };
}
