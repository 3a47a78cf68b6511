// Adds sources to a notebook: files, pasted text, a recording, Google Drive.
import { button } from '../../../shared/element.ts';
import { iconEl } from '../../../look/icons.ts';
import { errorText, h } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import { openDrive } from '../drive/drive-sheet.ts';
import { confirmBatch, progressRow, sendOneByOne } from '../intake/batch.ts';
import { dropArea } from '../intake/drop-area.ts';
import type { GivenFiles } from '../intake/dropped-files.ts';
import { asFileName, nameOfText } from '../intake/file-rules.ts';
import { openRecorderSheet } from '../recorder/recorder-sheet.ts';
import { t } from '../words.ts';
import type { OpenNotebook } from './open-notebook.ts';

/** The progress lines of uploads, by notebook, kept while the screen is open. */
const sentInto = new WeakMap<Brain, Map<string, HTMLElement>>();

function linesOf(brain: Brain, notebook: string) {
  const lists = sentInto.get(brain) ?? new Map<string, HTMLElement>();
  sentInto.set(brain, lists);
  const lines = lists.get(notebook) ?? h('.brain-uploads');
  lists.set(notebook, lines);
  return lines;
}

/** Uploads files into a notebook. Returns whether all arrived. */
export async function sendInto(brain: Brain, book: OpenNotebook, given: GivenFiles) {
  const { ctx } = brain;
  const files = await confirmBatch(ctx, given);
  if (!files.length) return false;
  const lines = linesOf(brain, book.id);
  let haveArrived = true;
  await sendOneByOne(brain, files, async (file, upload) => {
    const row = progressRow(file.name);
    lines.append(row.node);
    row.set(0, t('uploading'));
    try {
      const { duplicate } = await upload({ notebook: book.id, onProgress: (share) => row.set(share) });
      row.set(1, t(duplicate ? 'duplicate_skipped' : 'added'));
    } catch (failure) {
      haveArrived = false;
      row.fail(errorText(failure, t('upload_failed')));
    }
  });
  void book.reload(); // not awaited: a text that wasn't sent returns to its form at once
  return haveArrived;
}

export function addSources(brain: Brain, book: OpenNotebook) {
  const { ctx } = brain;
  const lines = h('div');
  const send = (given: GivenFiles) => sendInto(brain, book, given);

  function pasteText() {
    const text = h('textarea', {
      rows: 8,
      dir: 'auto',
      ariaLabel: t('paste_text'),
      placeholder: t('paste_text_hint'),
    });
    const name = h('input', { dir: 'auto', maxLength: 120 });
    const suggestName = () => (name.placeholder = nameOfText(text.value));
    suggestName();
    text.oninput = suggestName;
    const dialog = ctx.dialog({
      title: t('paste_text'),
      class: 'wide',
      body: [h('.field', text), h('label.field', h('span', t('source_name')), name)],
      actions: [
        button('', t('cancel'), () => dialog.close()),
        h('button.primary', { type: 'submit' }, t('save')),
      ],
      async onSubmit() {
        if (!text.value.trim()) return text.focus();
        dialog.node.close(); // the text stays as a draft until the upload has succeeded
        const file = `${asFileName(name.value.trim() || nameOfText(text.value) || 'note')}.txt`;
        const written = new File([text.value.trim()], file, { type: 'text/plain' });
        if (await send({ files: [written], unreadable: 0 })) dialog.kept!.end();
      },
      keeps: {
        ...ctx.copyOf('notebook', `${book.id}/text`),
        ...{ isRecord: false, at: brain.routes.notebookAt(book.id), fields: { text, name } },
      },
    });
  }

  const way = (icon: string, text: string, open: () => unknown) =>
    h('button', { type: 'button', onclick: open }, iconEl(icon, 14), text);
  const node = h(
    'section.ns-stack',
    h('h3', t('add_sources')),
    dropArea(ctx, { title: t('drop_here'), hint: t('drop_notebook_sub'), onFiles: send }),
    h(
      '.ns-row',
      way('file', t('paste_text'), pasteText),
      way('mic', t('record_meeting'), () => openRecorderSheet(brain, book)),
      way('folder', t('google_drive'), () => openDrive(brain, book)),
    ),
    lines,
  );
  return {
    node,
    /** Two tabs share one list of progress lines, which moves to the tab being opened. */
    enter: () => lines.append(linesOf(brain, book.id)),
    isInUse: () => lines.firstElementChild?.hasChildNodes() === true,
  };
}
