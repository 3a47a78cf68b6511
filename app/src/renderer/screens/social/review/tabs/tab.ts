import type { ScreenContext } from '../../../host/index.ts';
import type { ReviewComment } from '../../records.ts';
import type { Review, TabName } from '../model.ts';

/** One tab of the review. A tab is built when it is opened, and dropped when another tab is opened. */
export interface ReviewTab {
  node: HTMLElement;
  /** Called when the item was read again, or another version or comment was chosen. Must keep what is being typed. */
  update?(): void;
}

interface TabWays {
  pick(comment: ReviewComment): void;
  openTab(tab: TabName): void;
}

export type OpenTab = (ctx: ScreenContext, review: Review, ways: TabWays) => ReviewTab;
