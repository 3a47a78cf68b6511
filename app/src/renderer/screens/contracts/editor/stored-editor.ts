// Stores a contract with unsaved edits when the owner leaves the editor, so that they can go on editing later.
import { openCopy } from '../../../controls/working-copy.ts';
import type { MakingContext } from '../../kits/making/index.ts';
import type { ShellState } from '../shell-state.ts';
import { t } from '../words.ts';
import { isDirty, type Editor } from './state.ts';

const EDITOR = 'editor';

/**
 * The stored contract with unsaved edits, at most one for each business. It is stored as one value, so that edits are
 * never merged into another version, whose pages the fields may not fit.
 */
function copyIn(ctx: MakingContext, title = '') {
  const place = { ...ctx.host.copyOf('edited contract'), ...(title && { name: () => title }) };
  return openCopy<{ editor?: Editor }>(place, {});
}

export function storedEditor(ctx: MakingContext, state: ShellState, draw: () => void) {
  /** Stores the contract if it has unsaved edits. Otherwise, removes what was stored of it earlier. */
  function storeEditor(editor: Editor) {
    const waiting = ctx.kept<Editor>(EDITOR);
    if (!ctx.alive && waiting && waiting !== editor) return; // another contract is being edited by now
    const hasEdits = isDirty(editor);
    ctx.keep(EDITOR, hasEdits ? editor : undefined);
    // the contacts and the choices for WhatsApp aren't stored: they come from the platform, and are read again
    const work = hasEdits ? { ...editor, contacts: null, waChoices: null } : undefined;
    copyIn(ctx, editor.spec.title.trim()).change({ editor: work });
  }

  /** Closes the editor, once its edits are saved or the owner has given them up. */
  function endEditor() {
    const { editor } = state;
    state.editor = undefined;
    if (!editor || ctx.kept(EDITOR) !== editor) return;
    copyIn(ctx).end();
    ctx.keep(EDITOR, undefined);
  }

  function showEditor(editor: Editor) {
    if (state.editor !== editor) endEditor();
    Object.assign(state, { editor, screen: 'editor', wid: editor.wid, detail: undefined });
    draw();
  }

  /** Asks before unsaved edits are lost. True if there are none, or if the owner agrees. */
  async function mayLeaveEditor(): Promise<boolean> {
    const { editor } = state;
    if (!editor || !isDirty(editor)) return true;
    const back = t('Back to contracts');
    return !!(await ctx.confirmDo(back, t('Leaving will discard unsaved edits.'), back));
  }

  return {
    storeEditor,
    endEditor,
    showEditor,
    mayLeaveEditor,
    /** The contract with unsaved edits that the owner left earlier, if there is one. */
    waitingEditor: () => ctx.kept<Editor>(EDITOR) ?? copyIn(ctx).value().editor,
  };
}
