// What each tab of a notebook gets (`TabParts`), and the view that it returns (`TabView`).
import type { Brain } from '../brain.ts';
import type { Conversation } from '../questions/conversation.ts';
import type { QueryLog } from '../routes/index.ts';
import type { OpenNotebook } from './open-notebook.ts';

export interface TabView {
  node: HTMLElement;
  /** Runs when the notebook's data has changed. Must keep what the owner is typing or reading. */
  update?(): void;
  /** Runs when the tab is selected. */
  enter?(): void;
  /** Opens a source; only in the tab of the sources. */
  select?(source: string): void;
  place?(): string;
}

export interface TabParts {
  brain: Brain;
  book: OpenNotebook;
  talk: Conversation;
  /** The log of questions; empty unless the owner is an administrator. */
  logs: { list: QueryLog[]; read(): Promise<void> };
}
