// The system's dialogs, and the app's own chooser where the system has none.
import type { Choice } from '../shared/chooser.ts';
import type { SystemDialogs } from './desktop/services.ts';
import type { Dialogs } from './types.ts';

export interface DialogGround {
  system: SystemDialogs;
  ownChooser(choice: Choice): Promise<string[]>;
  /** The main window's number in the system, while it is on screen. */
  mainWindow(): number | undefined;
}

export function openDialogs({ system, ownChooser, mainWindow }: DialogGround): Dialogs {
  async function choose(choice: Choice): Promise<string[]> {
    const chosen = await system.choose(choice, mainWindow()).catch((failure: unknown) => {
      console.error("The system's chooser failed:", failure);
      return null;
    });
    return chosen ?? ownChooser(choice);
  }
  return {
    question: system.question,
    folder: async () => (await choose({ kind: 'folder' }))[0] ?? null,
    files: (wanted) => choose({ kind: 'files', ...wanted }),
    save: async (suggestedPath) => (await choose({ kind: 'save', suggestedPath }))[0] ?? null,
  };
}
