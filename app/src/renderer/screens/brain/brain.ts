// What the parts of this screen share.
import type { ScreenContext } from '../host/index.ts';
import type { BrainRoutes, LibraryAnswer } from './routes/index.ts';

export type ScreenTab = 'notebooks' | 'meetings' | 'record';

/** The id and title of a notebook, which are known before it is read. */
export interface NotebookLink {
  id: string;
  title: string;
}

export interface Brain {
  ctx: ScreenContext;
  /** The element that this screen's dialogs (sheets) cover. */
  box: HTMLElement;
  routes: BrainRoutes;
  library: {
    /** All notebooks and folders, and the bin, as last read; empty before that. */
    held: LibraryAnswer;
    /** The id of the open folder; empty at the top level. */
    folder: string;
    reload(): Promise<void>;
  };
  /** Whether the owner is an administrator, who sees what questions cost. Known once a notebook was opened. */
  administrator: { is: boolean };
  openNotebook(notebook: NotebookLink): void;
  /**
   * Returns a function that says whether the same view is still open. Call that function before opening what was just
   * created, as the owner may have gone elsewhere meanwhile.
   */
  stillHere(): () => boolean;
  /** Updates the title if this notebook is open. */
  notebookRenamed(notebook: NotebookLink): void;
  notebookDeleted(id: string): void;
  show(tab: ScreenTab): void;
  /** Shows the note about an unsaved recording, or hides it when there is none. */
  offerRecording(): void;
  /** Runs `act`. If it fails, shows the failure as a toast and returns false. */
  attempt(act: () => unknown): Promise<boolean>;
}
