import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { openAppStore } from './app-store.ts';
import { appRoutes } from './apps.ts';

export const open = ({ server, accounts, shared }: Ground) =>
  ({ routes: appRoutes(accounts, shared(openAppStore), server.secondAddress) }) satisfies Area;
