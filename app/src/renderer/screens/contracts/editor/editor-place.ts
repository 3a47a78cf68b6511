// Where the contract that is being edited waits: in front, or for this business until the owner comes back to it.
import type { MakingContext } from '../../kits/making/index.ts';
import type { ShellState } from '../shell-state.ts';
import { t } from '../words.ts';
import { earlierWork, endWork, noteWork } from './held-work.ts';
import { isDirty, type Editor } from './state.ts';

const EDITOR = 'editor';

export function editorPlace(ctx: MakingContext, state: ShellState, draw: () => void) {
  /** Unsaved edits wait here, for this business, until the owner comes back to them. */
  function noteEditor(editor: Editor) {
    const waiting = ctx.cached<Editor>(EDITOR);
    if (!ctx.alive && waiting && waiting !== editor) return; // another has taken its place
    ctx.keep(EDITOR, isDirty(editor) ? editor : undefined);
    noteWork(ctx, editor);
  }

  /** What it held is saved, or may go. */
  function endEditor() {
    const { editor } = state;
    state.editor = undefined;
    if (!editor || ctx.cached(EDITOR) !== editor) return;
    endWork(ctx);
    ctx.keep(EDITOR, undefined);
  }

  function showEditor(editor: Editor) {
    if (state.editor !== editor) endEditor();
    Object.assign(state, { editor, screen: 'editor', wid: editor.wid, detail: undefined });
    draw();
  }

  /** Asks before unsaved edits are lost. True when there are none, or they may go. */
  async function mayLeaveEditor(): Promise<boolean> {
    const { editor } = state;
    if (!editor || !isDirty(editor)) return true;
    const back = t('Back to contracts');
    return !!(await ctx.confirmDo(back, t('Leaving will discard unsaved edits.'), back));
  }

  return {
    noteEditor,
    endEditor,
    showEditor,
    mayLeaveEditor,
    /** The edited contract that was left behind. */
    waitingEditor: () => ctx.cached<Editor>(EDITOR) ?? earlierWork(ctx),
  };
}
