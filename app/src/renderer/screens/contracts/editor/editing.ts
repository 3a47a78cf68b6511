import type { Shell } from '../shell.ts';
import type { Editor } from './state.ts';

/** What the parts of the editor share. */
export interface Editing {
  shell: Shell;
  editor: Editor;
  /** Call this after a change to the contract. Redraws the forms that show it, unless `anew` is false. */
  edited(anew?: boolean): void;
  /** Selects a field by its id, or none if `field` is empty. Redraws only what shows the selection. */
  select(field: string): void;
  /** Call this after any other change that the editor has to show. */
  changed(): void;
  /** A number that rises whenever the forms beside the contract have to be drawn again. */
  version(): number;
}
