// A partition: the storage, cookies and permissions that some pages share, apart from all other pages. Cookies and
// storage can only be changed through one of the partition's pages.
import type { Connection, Session } from './browser/pipe.ts';
import { grant } from './browser/browser.ts';
import type { LoopbackServer } from './browser/loopback-server.ts';
import { answerBytes } from './browser/long-bytes.ts';
import type { Cookie, PagePermission, Partition } from './types.ts';

const browserNames: Record<PagePermission, string[]> = {
  media: ['microphone', 'camera'],
  'clipboard-read': ['clipboard-read'],
  'clipboard-write': ['clipboard-write'],
  notifications: ['notifications'],
  position: ['geolocation'],
  'wake-lock': ['screen-wake-lock'],
};

interface PartitionGround {
  server: LoopbackServer;
  connection: Promise<Connection>;
  /** Runs `use` with a page of the partition. */
  withPage<Result>(partition: string, use: (page: Session) => Promise<Result>): Promise<Result>;
}

export function makePartition(name: string, { server, connection, withPage }: PartitionGround): Partition {
  return {
    serve(origin, answer) {
      server.serve(origin, async (request) => (await answerBytes(request)) ?? answer(request));
    },
    grant(origin, permissions) {
      const names = permissions.flatMap((permission) => browserNames[permission]);
      void connection
        .then((browser) => grant(browser, origin, names))
        .catch((error: unknown) => console.error(`Permissions for ${origin}:`, error));
    },
    async setCookie(origin, cookie: Cookie) {
      await withPage(name, (page) => page.send('Network.setCookie', { ...cookie, url: origin, path: '/' }));
    },
    async removeCookie(origin, cookieName) {
      await withPage(name, (page) => page.send('Network.deleteCookies', { name: cookieName, url: origin }));
    },
    async clearStorage() {
      const storageTypes =
        'file_systems,indexeddb,local_storage,shader_cache,websql,service_workers,cache_storage,storage_buckets';
      await withPage(name, (page) => page.send('Storage.clearDataForOrigin', { origin: '*', storageTypes }));
    },
    async clear(origin = '*') {
      await withPage(name, async (page) => {
        await page.send('Storage.clearDataForOrigin', { origin, storageTypes: 'all' });
        if (origin !== '*') return;
        await Promise.all([page.send('Network.clearBrowserCookies'), page.send('Network.clearBrowserCache')]);
      });
    },
  };
}
