import type { ScreenContext } from '../../../host/index.ts';
import type { ReviewComment } from '../../records.ts';
import type { Review, TabName } from '../model.ts';

/** One facet of the item, built when it is opened and kept until another one is. */
export interface ReviewTab {
  node: HTMLElement;
  /** The item was read again, or the owner looks at something else. What is being typed stays. */
  update?(): void;
}

export interface TabWays {
  pick(comment: ReviewComment): void;
  openTab(tab: TabName): void;
}

export type OpenTab = (ctx: ScreenContext, review: Review, ways: TabWays) => ReviewTab;
