// What the team canvas and the app say to each other.
import type { PageRect } from '../page-rect.ts';

/** What is happening now, made by the canvas. Every text is in the owner's language already. */
export interface TeamFeed {
  title: string;
  /** Shown when there are no items. */
  empty: string;
  /** At most 40, newest first. */
  items: TeamFeedItem[];
  /** Something was written there and not sent yet. */
  hasDrafts: boolean;
}

export interface TeamFeedItem {
  /** Names the item to the canvas, and means nothing to anybody else. */
  key: string;
  st: 'live' | 'wait' | 'done' | 'fail';
  stLabel: string;
  /** In milliseconds; `when` says it in words. */
  at: number;
  when: string;
  from?: TeamFeedPerson | null;
  to?: TeamFeedPerson | null;
  text: string;
}

export interface TeamFeedPerson {
  /** "owner" for the owner, empty for somebody the canvas doesn't know. */
  id: string;
  /** Of an agent, its role. */
  name: string;
  full?: string;
  avatar_url?: string;
  avatar_updated_at?: string;
}

/** The object that the canvas page finds as `qvDesktop`. Nothing is answered. */
export interface QvDesktop {
  openAgent(agentId: string, conversationId?: string): void;
  feed(feed: TeamFeed): void;
  /** The owner has pressed a row of the feed in the app. */
  onFeedOpen(listener: (key: string) => void): void;
}

export const canvasChannels = {
  openAgent: 'team:open-agent',
  feed: 'team:feed',
  feedOpen: 'team:feed-open',
} as const;

/** In the window's pixels. `native` is the rectangle as the shell was given it. */
export interface PlacedBounds extends PageRect {
  native: PageRect;
  visible: boolean;
}
