// Messages between the live team's page (the canvas) and the app.
import type { ReadFile } from '../message-files.ts';
import type { NoAnswer } from '../no-answer.ts';
import type { PageRect } from '../page-rect.ts';

/** A list of current events, made by the canvas for the app to show. All texts are in the owner's language. */
export interface TeamFeed {
  title: string;
  /** Shown when there are no items. */
  empty: string;
  /** At most 40, newest first. */
  items: TeamFeedItem[];
  /** Whether the canvas has unsent text. */
  hasDrafts: boolean;
}

export interface TeamFeedItem {
  /** An id that only the canvas understands. */
  key: string;
  st: 'live' | 'wait' | 'done' | 'fail';
  stLabel: string;
  /** The time in milliseconds; `when` says it in words. */
  at: number;
  when: string;
  from?: TeamFeedPerson | null;
  to?: TeamFeedPerson | null;
  text: string;
}

export interface TeamFeedPerson {
  /** An agent's id, "owner", or "" for a person that the canvas doesn't know. */
  id: string;
  /** The name to show; for an agent, this is its role. */
  name: string;
  full?: string;
  avatar_url?: string;
  avatar_updated_at?: string;
}

/** A message to an agent. The app sends it even if the page is closed. */
export interface TeamMessage {
  /** Stays the same when the message is sent again. */
  id: string;
  agentId: string;
  /** The request's body, without the conversation and the content of `files`. */
  body: Record<string, unknown>;
  /** Whether it waits until earlier messages to the agent are answered. */
  inLine: boolean;
  /** Continues the conversation of the message `after`, or else `conversation`, or else the agent's newest one. */
  goesOn: boolean;
  after: string;
  conversation: string;
  /** The owner's own text, which is given back if the message couldn't be sent. */
  written: string;
  /**
   * Files that are still being read are given by their ids. They follow the owner's text, unless the body has them
   * already.
   */
  files?: (string | ReadFile)[];
}

/** The state of a message that was sent. */
export interface TeamOutcome extends Pick<TeamMessage, 'id' | 'agentId' | 'written'> {
  business: string;
  /** The HTTP status of the answer; 0 without an answer, missing while it is being sent. */
  status?: number;
  data?: unknown;
  lost?: NoAnswer;
  /** The attached files, which are given back with the text. */
  files: ReadFile[];
}

/** The object `qvDesktop` of the canvas page. Its calls have no answers; `onOutcome` reports what became of a message. */
export interface QvDesktop {
  send(message: TeamMessage): void;
  /** Asks for the outcomes of messages that earlier pages have sent. */
  listen(): void;
  /** The page has taken over the text of this failed message, so the app can forget it. */
  takeBack(id: string): void;
  onOutcome(listener: (outcome: TeamOutcome) => void): void;
  openAgent(agentId: string, conversationId?: string): void;
  feed(feed: TeamFeed): void;
  /** The owner has pressed a row of the feed in the app. */
  onFeedOpen(listener: (key: string) => void): void;
}

export const canvasChannels = {
  openAgent: 'team:open-agent',
  feed: 'team:feed',
  feedOpen: 'team:feed-open',
  send: 'team:send',
  listen: 'team:listen',
  takeBack: 'team:take-back',
  outcome: 'team:outcome',
} as const;

/** The place of a page in the window's pixels. `native` is the rectangle that was given to the shell. */
export interface PlacedBounds extends PageRect {
  native: PageRect;
  visible: boolean;
}
