import type { Shell } from '../shell.ts';
import type { Editor } from './state.ts';

/** What the parts of the editor share. */
export interface Editing {
  shell: Shell;
  editor: Editor;
  /** Call it after a change to the contract. Unless `anew` is false, the forms that show it are drawn again. */
  edited(anew?: boolean): void;
  /** Selects a field, or none if empty. Only what shows the selection is redrawn. */
  select(field: string): void;
  /** Call it after any other change that the editor has to show. */
  changed(): void;
  /** A number that rises whenever forms have to be drawn again. */
  version(): number;
}
