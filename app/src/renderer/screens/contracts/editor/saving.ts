// Saves an edited contract and sends it to its signers: one write at a time. What is edited during a write counts as
// unsaved.
import { problem } from '../errors.ts';
import { withoutPeople } from '../records.ts';
import type { Shell } from '../shell.ts';
import { isChanged, saveOrAsk } from '../save-or-ask.ts';
import { t } from '../words.ts';
import { openEditor } from './opening.ts';
import { editorErrors, isDirty, newId, textOf, type Editor } from './state.ts';

/** Errors to correct in the editor's first step. All others are about recipients, in the second. */
const ON_PAGES = ['documents_required', 'field_review_required', 'annotation_invalid'];

export type Saving = ReturnType<typeof savingOf>;

/** `changed` redraws the editor. */
export function savingOf(shell: Shell, editor: Editor, changed: () => void) {
  const { api } = shell;
  let isWriting = false;
  /** False once the owner has left this editor: another one may be open by then, and must stay. */
  const isOpen = () => shell.state.editor === editor;

  /** Runs `write` and returns its result. Does nothing while another write is running. */
  async function alone<Answer>(write: () => Promise<Answer>): Promise<Answer | undefined> {
    if (isWriting) return undefined;
    isWriting = true;
    try {
      return await write();
    } finally {
      isWriting = false;
    }
  }

  /** Returns false if something is missing, and tells the owner what. */
  function isComplete(): boolean {
    const code = editorErrors(editor.spec);
    if (!code) return true;
    shell.fail(problem(code));
    if (!ON_PAGES.includes(code)) {
      editor.step = 'delivery';
      changed();
    }
    return false;
  }

  async function write() {
    const { spec, saved, key, mode, template, edits, wid } = editor;
    const body = { spec: structuredClone(spec), request_key: key };
    const isFromTemplate = mode === 'template' && template?.id.startsWith('ctp_');
    const source = isFromTemplate && { source_template: { id: template!.id, revision: template!.revision } };
    const { id, revision } = saved
      ? await api.updateDraft(wid, saved.id, { ...body, revision: saved.revision })
      : await api.createDraft(wid, { ...body, ...source });
    Object.assign(editor, {
      saved: { id, revision },
      mode: 'edit',
      savedEdits: edits,
      savedText: textOf(body.spec),
    });
    shell.storeEditor(editor);
    return { id, revision };
  }

  /** Saves over a draft. If the draft was sent to its signers meanwhile, the owner decides about the latest edits. */
  async function writeAgain(id: string) {
    try {
      return await write();
    } catch (failure) {
      if (!isChanged(failure) || !(await shell.wasSent(id))) throw failure;
    }
    const choice = isDirty(editor) ? await askAboutRest() : 'sent';
    if (choice === 'draft') {
      Object.assign(editor, { saved: null, mode: 'new', key: newId() });
      shell.storeEditor(editor);
      changed();
    } else if (choice === 'sent' && isOpen()) {
      shell.endEditor();
      await shell.openDetail(id, { share: true });
    }
    return undefined;
  }
  const askAboutRest = () =>
    shell.ctx.dialog<'sent' | 'draft'>(
      t('This contract has already been sent'),
      t('Your latest changes aren’t in it. You can keep them as a new draft.'),
      [
        { label: t('Open the sent contract'), value: 'sent', kind: 'plain' },
        { label: t('Keep as a new draft'), value: 'draft', kind: 'primary' },
      ],
    );

  /** Saves the draft. Returns its id and revision, or nothing if it wasn't saved. */
  async function saveDraft() {
    if (!isComplete()) return undefined;
    try {
      const { saved } = editor;
      if (!saved) return await write();
      return await saveOrAsk(shell, () => writeAgain(saved.id), {
        newer: () => api.contract(saved.id),
        isBegun: () => isDirty(editor),
        mine({ id, revision }) {
          editor.saved = { id, revision };
          return write();
        },
        theirs(newer) {
          if (!isOpen()) return undefined;
          shell.endEditor();
          return openEditor(shell, { mode: 'edit', contract: newer });
        },
      });
    } catch (failure) {
      if (shell.ctx.alive) shell.fail(failure);
      return undefined;
    }
  }

  async function saveTemplate() {
    const { spec, mode, template, wid } = editor;
    const name = spec.title.trim();
    if (!name) return shell.fail(problem('title_required'));
    const body = { name: spec.title, spec: withoutPeople(spec) };
    const isSaved = await shell.attempt(() =>
      mode === 'template-edit' && template
        ? api.updateTemplate(template.id, { ...body, revision: template.revision })
        : api.createTemplate(wid, body.name, body.spec),
    );
    if (!isSaved || shell.state.editor !== editor) return;
    shell.endEditor();
    Object.assign(shell.state, { screen: 'list', tab: 'templates' });
    shell.notice(t('Template saved. Use it for each new customer.'));
    await shell.reload();
  }

  return {
    isComplete,
    saveTemplate: () => alone(saveTemplate),
    async saveDraft() {
      if (await alone(saveDraft)) shell.notice(t('Draft saved.'));
    },
    /** Saves, then sends; a failed sending leaves the saved draft in the editor. */
    send: (days: number, reminders: number) =>
      alone(async () => {
        const draft = await saveDraft();
        if (!draft) return;
        await shell.send(draft, days, reminders, () => isOpen() && shell.endEditor());
        changed();
      }),
  };
}
