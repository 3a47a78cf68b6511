// What the team canvas and the app say to each other.
import type { ReadFile } from '../message-files.ts';
import type { NoAnswer } from '../no-answer.ts';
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

/** A message to an agent, handed over at the press. From then on it hangs on no page. */
export interface TeamMessage {
  /** The same for each further try. */
  id: string;
  agentId: string;
  /** As the platform wants it, but for its conversation and what `files` bring. */
  body: Record<string, unknown>;
  /** It waits until whatever was sent to the agent before it is answered. */
  inLine: boolean;
  /** It goes on in the conversation of the message `after`, else in `conversation`, else in the agent's newest one. */
  goesOn: boolean;
  after: string;
  conversation: string;
  /** The owner's own words, which come back when it couldn't be sent. */
  written: string;
  /** By their ids while they are being read. They go behind the owner's words, unless the body has them already. */
  files?: (string | ReadFile)[];
}

/** What became of a message. */
export interface TeamOutcome extends Pick<TeamMessage, 'id' | 'agentId' | 'written'> {
  business: string;
  /** As the platform has answered; 0 without an answer, missing while it is on its way. */
  status?: number;
  data?: unknown;
  lost?: NoAnswer;
  /** Those that went with it, and come back too. */
  files: ReadFile[];
}

/** The object that the canvas page finds as `qvDesktop`. Nothing is answered, but the end of a message is told. */
export interface QvDesktop {
  send(message: TeamMessage): void;
  /** What earlier pages have sent and isn't accepted yet is told from now on. */
  listen(): void;
  /** The page has the words of this message back: they needn't be kept any more. */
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

/** In the window's pixels. `native` is the rectangle as the shell was given it. */
export interface PlacedBounds extends PageRect {
  native: PageRect;
  visible: boolean;
}
