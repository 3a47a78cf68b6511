import type { Ground } from '../ground.ts';
import { openLibraries } from '../libraries/libraries.ts';
import type { Area } from '../server/area.ts';
import { openAppStore } from './app-store.ts';
import { appRoutes } from './apps.ts';
import { galleryRoutes } from './gallery.ts';
import { readyPublicApps } from './public-apps.ts';

export function open({ server, accounts, shared }: Ground) {
  const store = shared(openAppStore);
  const publicApps = shared(openLibraries).library(readyPublicApps());
  const routes = {
    ...appRoutes(accounts, store, publicApps, server.secondAddress),
    ...galleryRoutes(accounts, store, publicApps, server.secondAddress),
  };
  return { routes, controls: { appsOf: store.appsOf } } satisfies Area;
}
