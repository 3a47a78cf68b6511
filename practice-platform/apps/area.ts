import type { Ground } from '../ground.ts';
import { openLibraries } from '../libraries/libraries.ts';
import type { Area } from '../server/area.ts';
import { openAppStore } from './app-store.ts';
import { appRoutes } from './apps.ts';
import { openAppContents } from './contents-store.ts';
import { galleryRoutes } from './gallery.ts';
import { readyPublicApps } from './public-apps.ts';
import { publishingRoutes } from './publishing.ts';

export function open({ server, accounts, shared }: Ground) {
  const store = shared(openAppStore);
  const publicApps = shared(openLibraries).library(readyPublicApps());
  const contentsOf = shared(openAppContents).of;
  const routes = {
    ...appRoutes(accounts, store, contentsOf, publicApps, server.secondAddress),
    ...publishingRoutes(accounts, store, contentsOf),
    ...galleryRoutes(accounts, store, publicApps, server.secondAddress),
  };
  return { routes, controls: { appsOf: store.appsOf } } satisfies Area;
}
