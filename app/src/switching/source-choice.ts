// Decides what happens when the owner wants to open an address while there may be a capture already.
import { sourceUrl } from './source-address.ts';

interface ExistingCrawl {
  status: string;
  origin: string;
}

/** What to do: show the running capture, let the owner sign in again for a paused one, or begin a new one. */
export function openingOf(address: string, platform: string, crawl: ExistingCrawl | undefined) {
  const { href, origin } = sourceUrl(address);
  refusePlatform(origin, platform);
  if (!crawl) return { act: 'begin', href, origin } as const;
  if (crawl.status === 'running') return { act: 'show' } as const;
  if (origin !== crawl.origin) throw new Error('finish_current_capture');
  return { act: 'sign in', href } as const;
}

/**
 * The origin of the application that the owner has opened. Throws if that is the platform itself, or if the capture of
 * another application is paused.
 */
export function originToCapture(current: string, platform: string, crawl: ExistingCrawl | undefined): string {
  const { origin } = sourceUrl(current);
  refusePlatform(origin, platform);
  if (crawl && origin !== crawl.origin) throw new Error('return_to_source_after_login');
  return origin;
}

function refusePlatform(origin: string, platform: string) {
  if (origin === new URL(platform).origin) throw new Error('platform_is_not_source');
}
