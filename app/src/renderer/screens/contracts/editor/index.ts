// The editor: first the document with its fields, then who signs and how the link reaches them.
import { badge } from '../../host/index.ts';
import { button, field, h, livePart, tabs } from '../../kits/making/index.ts';
import { textInput, type View } from '../parts.ts';
import { shellForView, type Shell } from '../shell.ts';
import { t } from '../words.ts';
import { deliveryStep } from './delivery.ts';
import { composeDialog } from './agreement.ts';
import type { Editing } from './editing.ts';
import { prepareStep } from './prepare.ts';
import { savingOf } from './saving.ts';
import { isDirty, type Editor } from './state.ts';

export function editorView(screen: Shell, editor: Editor): View {
  const part = shellForView(screen, () => editor.spec.title.trim() || t('Prepare a document'));
  const { shell } = part;
  const { state } = shell;
  let version = 0;
  const saving = savingOf(shell, editor, changed);
  const editing: Editing = {
    shell,
    editor,
    edited(anew = true) {
      editor.edits++;
      if (anew) version++;
      if (state.notice) shell.notice(''); // the notice was about the contract before this edit
      update();
    },
    select(field) {
      editor.selected = field;
      update();
    },
    changed,
    version: () => version,
  };
  function changed() {
    version++;
    update();
  }

  async function leave() {
    if (!(await shell.mayLeaveEditor())) return;
    const id = editor.mode === 'edit' ? editor.saved?.id : undefined;
    shell.endEditor();
    state.screen = 'list';
    if (id) await shell.openDetail(id);
    if (state.screen !== 'list') return;
    shell.draw();
    await shell.reload();
  }

  async function checkReadiness() {
    await shell.attempt(async () => {
      await shell.api.validate(editor.wid, editor.spec);
      shell.notice(t('Readiness check passed. No invitations have been sent.'));
    });
  }

  const head = livePart(
    'ct-editor-head',
    () => [editor.step, editor.mode, isDirty(editor)],
    () => {
      const isRevision = editor.mode === 'template-edit';
      return [
        button(t('Back to contracts'), leave, { small: true }),
        h(
          '.ns-row',
          h('h2', t(editor.step === 'delivery' ? 'Recipients and delivery' : 'Prepare a document')),
          isDirty(editor) && badge(t('Unsaved changes'), 'warn'),
          h(
            '.ns-row.ct-editor-acts',
            editor.step === 'prepare' &&
              button(t(isRevision ? 'Save new template revision' : 'Save as template'), saving.saveTemplate, {
                kind: 'plain',
              }),
            !isRevision && button(t('Save draft'), saving.saveDraft, { kind: 'plain' }),
            !isRevision && button(t('Check readiness'), checkReadiness, { kind: 'plain' }),
          ),
        ),
      ];
    },
  );

  const steps = tabs(
    [
      { key: 'prepare', label: t('Prepare form') },
      { key: 'delivery', label: t('Recipients and delivery') },
    ],
    (step) => {
      if (editor.step === step) return;
      editor.step = step;
      changed();
    },
    editor.step,
  );
  const title = textInput(
    editor.spec.title,
    (value) => {
      editor.spec.title = value;
      editing.edited(false);
    },
    { maxLength: 200 },
  );

  const body = h('.ct-step');
  /** The views of both steps stay, so that switching between them loses no typed text and no scroll position. */
  const views: Partial<Record<Editor['step'], View>> = {};
  function update() {
    if (state.editor !== editor) return;
    shell.storeEditor(editor);
    head.update();
    if (steps.current !== editor.step) steps.select(editor.step, true);
    if (title.value !== editor.spec.title) title.value = editor.spec.title;
    const make = { prepare: prepareStep, delivery: deliveryStep }[editor.step];
    const view = (views[editor.step] ??= make(editing, saving));
    const isOther = view.node.parentNode !== body;
    if (isOther) body.replaceChildren(view.node);
    view.update?.();
    if (isOther) steps.node.scrollIntoView({ block: 'nearest' });
  }

  // opens the agreement again that the owner was writing when they left the screen
  if (editor.writing) void composeDialog(editing);

  return {
    node: h('.ct-editor.ns-stack', head.node, steps.node, field(t('Contract title'), title), body),
    update,
    leave() {
      for (const view of Object.values(views)) view.leave?.();
      part.leave();
    },
  };
}
