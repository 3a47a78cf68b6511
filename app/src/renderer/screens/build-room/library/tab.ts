// What a tab of the library is made with, and what it gives.
import type { WorkingCopy } from '../../../controls/working-copy.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { Result } from '../model/result.ts';
import type { Room } from '../room.ts';
import type { Ways } from '../ways.ts';
import type { Packed } from './saved-requests.ts';

/** What the room around the window is asked for. */
export interface AroundLibrary {
  boxText(): string;
  results(): Result[];
  /** Leads to a message in the conversation. */
  goTo(messageId: string): void;
}

/** What a tab is made with. */
export interface LibraryWindow extends AroundLibrary {
  room: Room;
  conversation: Conversation;
  ways: Ways;
  /** Stays while the window is open, whichever tab is shown. */
  kept: {
    /** The ids of messages that are to be used together. */
    ticked: Set<string>;
    /** A pack that was read and not added yet. */
    pack?: Packed[];
  };
  /** It was opened on this tab, for what stands in the message box. */
  keepsBoxText: boolean;
  /** In the status line, until something else is to be said. */
  say(text: string): void;
  /** Whoever leaves is asked about what was begun in it. */
  guard(copy: Pick<WorkingCopy<object>, 'isBegun' | 'end' | 'leave'>): void;
  /** True also once the owner has given it up. */
  mayLeave(): Promise<boolean>;
  /** Puts a text into the message box and closes. */
  useText(text: string): Promise<void>;
  close(): void;
}

export interface TabView {
  node: HTMLElement;
  /** Draws what fits. A tab without it has no search. */
  search?(query: string): void;
}
