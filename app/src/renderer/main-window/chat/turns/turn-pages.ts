import type { Artifact } from '../../../../shared/records/media.ts';

export interface TurnPage {
  url: string;
  /** The web page's host and path, easy to read. */
  address: string;
  /** The page's title; empty if the title says no more than the address. */
  title: string;
}

/** The visited web pages. Addresses that differ only in "www.", a last slash, query or "#…" are the same page. */
export function turnPages(visited: readonly Pick<Artifact, 'url' | 'title' | 'tool'>[]): TurnPage[] {
  const pages = new Map<string, TurnPage>();
  for (const { url, title: given, tool } of visited) {
    if (!url || pages.has(pageKey(url))) continue;
    const title = given.trim();
    const namesPage = pageKey(`https://${title.replace(/^[a-z]+:\/\//i, '')}`) === pageKey(url);
    const saysNothing = namesPage || title === tool || title === url;
    pages.set(pageKey(url), { url, address: addressOf(url), title: saysNothing ? '' : title });
  }
  return [...pages.values()];
}

function addressOf(url: string) {
  const parsed = URL.parse(url);
  if (!parsed?.host) return url;
  return parsed.host.replace(/^www\./, '') + (parsed.pathname === '/' ? '' : parsed.pathname);
}

const pageKey = (url: string) => addressOf(url).replace(/\/$/, '').toLowerCase();
