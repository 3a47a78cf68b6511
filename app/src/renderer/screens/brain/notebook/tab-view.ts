// What each tab of a notebook is made with, and what it gives.
import type { Brain } from '../brain.ts';
import type { Changes } from '../library/changes.ts';
import type { Conversation } from '../questions/conversation.ts';
import type { QueryLog } from '../routes/index.ts';
import type { Book } from './book.ts';

export interface TabView {
  node: HTMLElement;
  /** The notebook's data has changed. What the owner types or reads in the panel stays. */
  update?(): void;
  /** The tab comes to the front. */
  enter?(): void;
  /** Of the sources' tab. */
  select?(source: string): void;
  place?(): string;
}

export interface TabParts {
  brain: Brain;
  book: Book;
  talk: Conversation;
  /** Empty for all but administrators. */
  logs: { list: QueryLog[]; read(): Promise<void> };
  changes: Changes;
}
