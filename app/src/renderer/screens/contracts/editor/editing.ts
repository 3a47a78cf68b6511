import type { Shell } from '../shell.ts';
import type { Editor } from './state.ts';

/** What the parts of the editor share. */
export interface Editing {
  shell: Shell;
  editor: Editor;
  /** After a change to the contract. With `anew`, also the forms that show it are drawn again. */
  edited(anew?: boolean): void;
  /** Another field is in hand, or none. Only what shows that is drawn. */
  select(field: string): void;
  /** After a change to what is in front. */
  changed(): void;
  /** Rises whenever forms are to be drawn again. */
  version(): number;
}
