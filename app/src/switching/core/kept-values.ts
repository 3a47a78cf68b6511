// Restores the page's cookies and storage after each click. Otherwise the next request would send a changed cookie to
// the server, and the server might store its value.
import type { Crawl } from './crawl-record.ts';
import type { NetworkEvidence } from './network-evidence.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { Seal } from './seal.ts';

/** A cookie as the browser's DevTools protocol describes it. */
interface Cookie {
  name: string;
  value: string;
  domain: string;
  path: string;
  expires: number;
  httpOnly: boolean;
  secure: boolean;
  session: boolean;
  sameSite?: string;
}

export type KeptValues = ReturnType<typeof makeKeptValues>;

export function makeKeptValues(crawl: Crawl, { exec }: PageCalls, network: NetworkEvidence, seal: Seal) {
  async function cookiesNow() {
    if (!seal.isAttached()) return undefined;
    const { cookies } = await seal.command('Network.getCookies');
    const nameOf = ({ name, domain, path }: Cookie) => `${name} ${domain} ${path}`;
    return new Map((cookies as Cookie[]).map((cookie) => [nameOf(cookie), cookie]));
  }

  function putCookie(cookie: Cookie) {
    const { name, value, domain, path, expires, secure, session, sameSite } = cookie;
    const place = domain.startsWith('.') ? { domain } : { url: crawl.now.origin + path };
    const end = session ? {} : { expires };
    return seal.command('Network.setCookie', {
      ...{ name, value, path, secure, ...place, ...end, ...(sameSite && { sameSite }) },
    });
  }

  /** Restores the cookies that scripts have changed. Leaves those that the server has set: one may be the session. */
  async function putCookiesBack(before: Map<string, Cookie>) {
    const after = (await cookiesNow()) ?? new Map<string, Cookie>();
    for (const key of new Set([...before.keys(), ...after.keys()])) {
      const [old, now] = [before.get(key), after.get(key)];
      const { name, domain, path, httpOnly } = (now ?? old)!;
      if (old?.value === now?.value || httpOnly || network.cookiesAnswered.has(name)) continue;
      if (old) await putCookie(old);
      else await seal.command('Network.deleteCookies', { name, domain, path });
    }
  }

  return {
    /** Stores the present cookies and storage, and returns a function that restores them. */
    async remember() {
      network.cookiesAnswered.clear();
      const cookies = await cookiesNow().catch(() => undefined);
      const stored = await exec(page.swStorageSnapshot).catch(() => null);
      seal.beforeEachRequest(async () => void (cookies && (await putCookiesBack(cookies))));
      return async () => {
        if (cookies) await putCookiesBack(cookies).catch(() => {});
        if (stored) await exec(page.swRestoreStorage, [stored]).catch(() => null);
      };
    },
  };
}
