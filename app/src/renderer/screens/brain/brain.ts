// What the parts of this screen share.
import type { ScreenContext } from '../host/index.ts';
import type { BrainRoutes, LibraryAnswer } from './routes/index.ts';

export type ScreenTab = 'notebooks' | 'meetings' | 'record';

/** A notebook as far as its opener knows it. */
export interface NotebookLink {
  id: string;
  title: string;
}

export interface Brain {
  ctx: ScreenContext;
  /** What sheets cover. */
  box: HTMLElement;
  routes: BrainRoutes;
  library: {
    /** Of the last answer; empty before it. */
    held: LibraryAnswer;
    /** The folder on view; empty at the top. */
    folder: string;
    reload(): Promise<void>;
  };
  /** Owners who see what questions cost. It is known once a notebook was opened. */
  administrator: { is: boolean };
  openNotebook(notebook: NotebookLink): void;
  /** Does nothing when another notebook is open. */
  notebookRenamed(notebook: NotebookLink): void;
  notebookDeleted(id: string): void;
  show(tab: ScreenTab): void;
  /** Shows or hides the note about a recording that waits to be saved. */
  offerRecording(): void;
  /** Runs an act of the owner. A failure becomes a toast, and the answer false. */
  attempt(act: () => unknown): Promise<boolean>;
}
