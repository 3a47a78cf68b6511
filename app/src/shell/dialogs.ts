// Dialogs of the system, and the app's own file chooser if the system has none.
import type { Choice } from '../shared/chooser.ts';
import type { AgentInputGuard } from './agent-input-guard.ts';
import type { SystemDialogs } from './desktop/services.ts';
import type { Dialogs } from './types.ts';

interface DialogGround {
  system: SystemDialogs;
  ownChooser(choice: Choice): Promise<string[]>;
  /** The main window's X11 id, while it is visible. */
  mainWindow(): number | undefined;
  inputGuard: AgentInputGuard;
}

export function openDialogs({ system, ownChooser, mainWindow, inputGuard }: DialogGround): Dialogs {
  async function choose(choice: Choice): Promise<string[]> {
    const answer = inputGuard.duringDialog(system.choose(choice, mainWindow()));
    const chosen = await answer.catch((failure: unknown) => {
      console.error("The system's chooser failed:", failure);
      return null;
    });
    return chosen ?? ownChooser(choice);
  }
  return {
    question: (question) => inputGuard.duringDialog(system.question(question)),
    folder: async () => (await choose({ kind: 'folder' }))[0] ?? null,
    files: (wanted) => choose({ kind: 'files', ...wanted }),
    save: async (suggestedPath) => (await choose({ kind: 'save', suggestedPath }))[0] ?? null,
  };
}
