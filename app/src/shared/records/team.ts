// The types of messages between the app and the live team's page.
import type { ReadFile } from '../message-files.ts';
import type { NoAnswer } from '../no-answer.ts';
import type { PageRect } from '../page-rect.ts';

/** The team's current events, which the live team's page sends to the app, in the owner's language. */
export interface TeamFeed {
  title: string;
  /** The text that is shown if there are no `items`. */
  empty: string;
  /** At most 40 events, the newest first. */
  items: TeamFeedItem[];
  /** Whether the live team's page contains text that the owner hasn't sent. */
  hasDrafts: boolean;
}

export interface TeamFeedItem {
  /** An id that only the live team's page understands. */
  key: string;
  st: 'live' | 'wait' | 'done' | 'fail';
  stLabel: string;
  /** The time of the event, in milliseconds since 1970. `when` is the same time in words. */
  at: number;
  when: string;
  from?: TeamFeedPerson | null;
  to?: TeamFeedPerson | null;
  text: string;
}

export interface TeamFeedPerson {
  /** An agent's id, "owner", or "" for somebody whom the live team's page doesn't know. */
  id: string;
  /** The name that is shown. For an agent this is its role. */
  name: string;
  full?: string;
  avatar_url?: string;
  avatar_updated_at?: string;
}

/** A message to an agent. The app sends it even if the live team's page is closed. */
export interface TeamMessage {
  /** The message's id, which stays the same when the message is sent again. */
  id: string;
  agentId: string;
  /** The body of the request, without the conversation's id and without the content of `files`. */
  body: Record<string, unknown>;
  /** Whether earlier messages to the same agent are sent first. */
  waitsForEarlier: boolean;
  /**
   * Whether the message continues a conversation: the one of the earlier message `after`, else the one with the id
   * `conversation`, else the newest.
   */
  continuesConversation: boolean;
  after: string;
  conversation: string;
  /** The text as the owner wrote it. The live team's page gets it back if the message couldn't be sent. */
  written: string;
  /**
   * The attached files. A string is the id of a file that is still being read. The files' texts are added to the
   * owner's text, unless `body` has them already.
   */
  files?: (string | ReadFile)[];
}

/** What has become of a message that the owner sent in the live team's page. */
export interface TeamOutcome extends Pick<TeamMessage, 'id' | 'agentId' | 'written'> {
  business: string;
  /** The HTTP status of the answer; 0 if there was no answer, missing while the message is being sent. */
  status?: number;
  data?: unknown;
  lost?: NoAnswer;
  /** The attached files, which the live team's page gets back together with the text. */
  files: ReadFile[];
}

/** `qvDesktop` in the live team's page. Its functions return nothing; `onOutcome` tells what became of a message. */
export interface QvDesktop {
  send(message: TeamMessage): void;
  /** Asks for the outcomes of messages that were sent before the live team's page was opened again. */
  listen(): void;
  /** Tells that the live team's page shows the text of this failed message again, so that the app can forget it. */
  takeBack(id: string): void;
  onOutcome(listener: (outcome: TeamOutcome) => void): void;
  openAgent(agentId: string, conversationId?: string): void;
  feed(feed: TeamFeed): void;
  /** Calls the listener when the owner has pressed an item of the feed, which the app shows. */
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

/** The place of a page, in the window's pixels. `native` contains the same rectangle once more. */
export interface PlacedBounds extends PageRect {
  native: PageRect;
  visible: boolean;
}
