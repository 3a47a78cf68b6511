// What a tab of the library is built with, and what it provides.
import type { WorkingCopy } from '../../../controls/working-copy.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { Result } from '../model/result.ts';
import type { Room } from '../room.ts';
import type { RoomActions } from '../room-actions.ts';
import type { Packed } from './saved-requests.ts';

/** What the library window needs from the build room. */
export interface AroundLibrary {
  boxText(): string;
  results(): Result[];
  /** Scrolls to a message in the conversation. */
  goTo(messageId: string): void;
}

/** What a tab is built with. */
export interface LibraryWindow extends AroundLibrary {
  room: Room;
  conversation: Conversation;
  actions: RoomActions;
  /** What stays when the owner selects another tab, until the library window is closed. */
  kept: {
    /** The ids of the messages that are ticked. */
    ticked: Set<string>;
    /** Requests read from a file, which the owner hasn't added to the saved ones yet. */
    pack?: Packed[];
  };
  /** Whether the window was opened to save the text of the message box as a request. */
  savesBoxText: boolean;
  /** Shows a text in the status line. */
  say(text: string): void;
  /** Makes the window ask about unsaved changes in `copy` before the tab is left. */
  askBeforeLeaving(copy: Pick<WorkingCopy<object>, 'isBegun' | 'end' | 'leave'>): void;
  /** Returns true if nothing is unsaved, or if the owner agrees to discard it. */
  mayLeave(): Promise<boolean>;
  /** Puts a text into the message box and closes the window. */
  useText(text: string): Promise<void>;
  close(): void;
}

export interface TabView {
  node: HTMLElement;
  /** Shows only what matches `query`. A tab without this function has no search box. */
  search?(query: string): void;
}
