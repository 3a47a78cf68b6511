import type { ScreenContext } from '../host/index.ts';
import type { hubRoutes } from './routes.ts';
import type { AppTender } from './tenders.ts';

export type Section = 'browse' | 'create' | 'mine' | 'proposals';

/** What the sections and the sheet have of the whole screen. */
export interface Hub {
  ctx: ScreenContext;
  routes: ReturnType<typeof hubRoutes>;
  /** Leads to a section, and takes the focus along. */
  goTo(section: Section): void;
  openTender(tender: AppTender): void;
  /** After a change: no list keeps what it showed or remembered. */
  changed(): void;
}
