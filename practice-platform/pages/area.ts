import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { pageRoutes } from './index.ts';
import { orderSiteRoutes } from './order-site.ts';
import { smallWebsiteRoutes } from './small-website.ts';

export const open = ({ accounts }: Ground) =>
  ({ routes: { ...pageRoutes(accounts), ...smallWebsiteRoutes, ...orderSiteRoutes } }) satisfies Area;
