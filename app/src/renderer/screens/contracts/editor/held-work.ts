// An edited contract in the window's register of unsaved work. It waits while the owner is elsewhere; "Quit" asks.
import { holdWork, releaseWork, type UnsavedWork } from '../../../shared/unsaved-work.ts';
import { C } from '../words.ts';
import { isDirty, type Editor } from './state.ts';

const works = new WeakMap<Editor, UnsavedWork>();

export function noteWork(editor: Editor) {
  const work = works.get(editor) ?? {
    name: () => editor.spec.title.trim() || C('New contract'),
    waits: true,
  };
  works.set(editor, work);
  if (isDirty(editor)) holdWork(work);
  else releaseWork(work);
}

/** The editor has closed, whatever it held. */
export function endWork(editor: Editor) {
  const work = works.get(editor);
  if (work) releaseWork(work);
}
