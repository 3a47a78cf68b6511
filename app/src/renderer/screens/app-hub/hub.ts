import type { ScreenContext } from '../host/index.ts';
import type { hubRoutes } from './routes.ts';
import type { AppTender } from './tenders.ts';

export type Section = 'browse' | 'create' | 'mine' | 'proposals';

/** What the screen offers to its sections, and to the sheet that shows one tender. */
export interface Hub {
  ctx: ScreenContext;
  routes: ReturnType<typeof hubRoutes>;
  /** Selects a section and focuses its tab. */
  goTo(section: Section): void;
  openTender(tender: AppTender): void;
  /**
   * Call after a change: reads the tenders and proposals of all tabs again, and forgets the stored answers that these
   * tabs would show at first.
   */
  changed(): void;
}
