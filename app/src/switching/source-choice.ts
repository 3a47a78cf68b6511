// Which application may be captured, and what a wish to open one means to the capture that exists.
import { sourceUrl } from './source-address.ts';

interface ExistingCrawl {
  status: string;
  origin: string;
}

/** `act` says what is to be done: bring the running capture to the front, sign in to it again, or begin anew. */
export function openingOf(address: string, platform: string, crawl: ExistingCrawl | undefined) {
  const { href, origin } = sourceUrl(address);
  refusePlatform(origin, platform);
  if (!crawl) return { act: 'begin', href, origin } as const;
  if (crawl.status === 'running') return { act: 'show' } as const;
  if (origin !== crawl.origin) throw new Error('finish_current_capture');
  return { act: 'sign in', href } as const;
}

/** Where the sign-in has led is what is captured, unless a paused capture waits for another application. */
export function originToCapture(current: string, platform: string, crawl: ExistingCrawl | undefined): string {
  const { origin } = sourceUrl(current);
  refusePlatform(origin, platform);
  if (crawl && origin !== crawl.origin) throw new Error('return_to_source_after_login');
  return origin;
}

function refusePlatform(origin: string, platform: string) {
  if (origin === new URL(platform).origin) throw new Error('platform_is_not_source');
}
