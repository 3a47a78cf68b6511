// The owner's notes, and answers saved as notes.
import { busyButton } from '../../../controls/busy-button.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { grownList } from '../../../shared/long-list.ts';
import { md } from '../../../shared/screen-markdown/md.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { h } from '../../host/index.ts';
import type { TabParts, TabView } from '../notebook/tab-view.ts';
import type { Note } from '../routes/index.ts';
import { t } from '../words.ts';

export function notesPanel({ brain, book }: TabParts): TabView {
  const { ctx, routes, attempt } = brain;
  const text = h('textarea', {
    rows: 3,
    dir: 'auto',
    placeholder: t('note_placeholder'),
    ariaLabel: t('note_placeholder'),
  });
  const list = h('.ns-stack');
  const empty = h('p.empty', t('no_notes'));

  const writing = h(
    '.ns-stack',
    text,
    h(
      '.ns-row.ns-end',
      busyButton('primary', t('add_note'), () => add()),
    ),
  );
  const kept = keepFields(writing, {
    ...ctx.copyOf('notebook', `${book.id}/note`),
    ...{ isRecord: false, at: routes.notebookAt(book.id), fields: { text } },
  });
  const add = () => kept.save(() => attempt(send));
  async function send() {
    const content = text.value.trim();
    if (!content) return text.focus();
    await routes.addNote(book.id, content, book.data.notes);
    if (text.value.trim() === content) text.value = '';
    await book.reload();
  }

  async function remove({ id }: Note) {
    if (!(await ctx.confirm(t('confirm_delete_note'), { ok: t('delete'), danger: true }))) return;
    await attempt(async () => {
      await routes.deleteNote(id);
      await book.reload();
    });
  }

  const { show } = rowsById<Note>(
    list,
    (note) => ({
      row: h(
        '.ns-card.brain-note',
        md(note.content),
        busyButton('ghost tiny-btn', t('delete'), () => remove(note)),
      ),
    }),
    text,
  );
  const rows = grownList(list, show);

  function update() {
    rows.show(book.data.notes);
    empty.hidden = book.data.notes.length > 0;
  }

  update();
  return {
    node: h('.ns-stack', writing, list, empty),
    update,
  };
}
