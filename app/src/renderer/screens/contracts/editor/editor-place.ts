// Where the contract that is being edited waits: in front, or for this business until the owner comes back to it.
import { openCopy } from '../../../controls/working-copy.ts';
import type { MakingContext } from '../../kits/making/index.ts';
import type { ShellState } from '../shell-state.ts';
import { t } from '../words.ts';
import { isDirty, type Editor } from './state.ts';

const EDITOR = 'editor';

/** For the next window too. Each business has one, which is kept whole: its pages and fields only fit together. */
function copyIn(ctx: MakingContext, title = '') {
  const place = { ...ctx.host.copyOf('edited contract'), ...(title && { name: () => title }) };
  return openCopy<{ editor?: Editor }>(place, {});
}

export function editorPlace(ctx: MakingContext, state: ShellState, draw: () => void) {
  /** Unsaved edits wait here, for this business, until the owner comes back to them. */
  function noteEditor(editor: Editor) {
    const waiting = ctx.cached<Editor>(EDITOR);
    if (!ctx.alive && waiting && waiting !== editor) return; // another has taken its place
    ctx.keep(EDITOR, isDirty(editor) ? editor : undefined);
    // what was only read for it is read again
    const work = isDirty(editor) ? { ...editor, contacts: null, waChoices: null } : undefined;
    copyIn(ctx, editor.spec.title.trim()).change({ editor: work });
  }

  /** What it held is saved, or may go. */
  function endEditor() {
    const { editor } = state;
    state.editor = undefined;
    if (!editor || ctx.cached(EDITOR) !== editor) return;
    copyIn(ctx).end();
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
    waitingEditor: () => ctx.cached<Editor>(EDITOR) ?? copyIn(ctx).value().editor,
  };
}
