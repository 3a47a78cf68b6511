// The editor's first step: the documents with their pages, and on them the fields that signers will fill.
import { liveRows } from '../../../shared/rows-by-id.ts';
import { badge, takeFilesIn } from '../../host/index.ts';
import { button, h, livePart, pickFiles, select, toast } from '../../kits/making/index.ts';
import { codeOf, problem } from '../errors.ts';
import { muted, type View } from '../parts.ts';
import type { ContractFile, Field } from '../records.ts';
import { choicesOf, FIELD_TYPES, typeLabel } from '../code-names.ts';
import { t } from '../words.ts';
import { composeDialog } from './agreement.ts';
import { annotationsPanel } from './annotations.ts';
import { fieldPages } from './field-pages.ts';
import type { Editing } from './editing.ts';
import { inspector } from './inspector.ts';
import { addDocument, documentsOf, fillers, removeDocument, suggestedFields } from './state.ts';

const ACCEPTED = '.pdf,.docx,.doc,.odt,.rtf,.txt,.html,.md,application/pdf';

export function prepareStep(editing: Editing): View {
  const { shell, editor, edited, changed } = editing;
  const { api, ctx } = shell;
  const { spec } = editor;
  const documents = () => documentsOf(editor);

  async function upload(files: readonly File[]) {
    if (!files.length) return;
    toast(t('Uploading your document…'));
    for (const file of files) {
      try {
        if (!file.size) throw problem('empty_file');
        addDocument(editor, await api.upload(editor.wid, file, spec.language));
      } catch (failure) {
        // our main process refuses files with this text; empty ones don't get that far, so this one is too large
        shell.fail(codeOf(failure) === 'file too large or empty' ? problem('document_size_limit') : failure);
      }
    }
    changed();
  }
  const ways = () => [
    button(t('Upload a file'), async () => upload(await pickFiles(ACCEPTED, true)), {
      kind: 'primary',
      icon: 'file',
    }),
    button(t('Write or paste a contract'), () => composeDialog(editing), { kind: 'plain', icon: 'edit' }),
  ];

  async function detect(file: ContractFile) {
    toast(t('Detecting fields'));
    let count = 0;
    try {
      for (let page = 0; page < Math.max(1, file.pages); page++) {
        const { fields, title } = await api.suggestFields(file.id, page, spec.language);
        const added = suggestedFields(editor, file.id, page, fields);
        spec.fields.push(...added);
        count += added.length;
        if (!page && !spec.title && title) spec.title = title.slice(0, 200);
        if (added.length) edited();
      }
      if (!count && ctx.alive) toast(t('No fields found'));
    } catch (failure) {
      if (ctx.alive) shell.fail(failure);
    }
  }

  function remove(file: ContractFile) {
    const code = removeDocument(editor, file.id);
    if (code) shell.fail(problem(code));
    else changed();
  }

  const files = livePart(
    '',
    () => documents(),
    () =>
      documents().length
        ? h(
            'section.ns-card.ns-stack',
            h('.ns-row', h('h3.ns-grow', t('Document')), h('.ns-row.ns-end', ways())),
            documents().map((file) =>
              h(
                '.ct-file',
                h('div', h('b', { dir: 'auto' }, file.name), h('.ns-faint', t('pages', { n: file.pages }))),
                h(
                  '.ns-row',
                  button(t('Detect fields with AI'), () => detect(file), {
                    kind: 'plain',
                    icon: 'sparkle',
                    small: true,
                  }),
                  button('', () => remove(file), { icon: 'trash', title: t('Delete'), small: true }),
                ),
              ),
            ),
          )
        : h(
            'section.ns-card.ct-start',
            h('h3', t('Your agreement starts here')),
            muted(t('Drop files here')),
            h('.ns-row', ways()),
          ),
  );

  const bar = livePart(
    'ct-place-bar',
    () => [
      editor.placeType,
      editor.assignee,
      fillers(spec).map(({ id, name, slot_label }) => [id, name, slot_label]),
    ],
    () => {
      const type = select(choicesOf(FIELD_TYPES), editor.placeType);
      type.onchange = () => (editor.placeType = type.value);
      const people = fillers(spec).map(({ id, name, slot_label }, at) => ({
        value: id,
        label: name || slot_label || `${t('Recipient')} ${at + 1}`,
      }));
      const assignee = select(people, editor.assignee);
      assignee.onchange = () => (editor.assignee = assignee.value);
      return [
        h('label.field', h('span', t('Selected field type')), type),
        h('label.field', h('span', t('Field recipient')), assignee),
        muted(t('Select field')),
      ];
    },
  );

  const review = livePart(
    '',
    () => spec.fields.some(({ review_status }) => review_status === 'pending'),
    () =>
      spec.fields.some(({ review_status }) => review_status === 'pending') &&
      h(
        '.ct-review',
        { role: 'status' },
        h('p', t('Review and accept the suggested fields before saving.')),
        button(
          t('Reviewed · accept all fields'),
          () => {
            for (const one of spec.fields) one.review_status = 'accepted';
            edited();
          },
          { kind: 'primary' },
        ),
      ),
  );

  const pages = fieldPages(editing);
  const selectField = (id: string) => {
    editing.select(id);
    pages.reveal(id);
  };
  const form = inspector(editing, selectField);

  const count = livePart(
    '',
    () => spec.fields.length,
    () => [
      h('h3', `${t('Document fields')} (${spec.fields.length})`),
      !spec.fields.length && muted(t('No fields found')),
    ],
  );
  const list = h('.ct-field-list');
  const rows = liveRows<Field>(list, ({ id }) => {
    const row = button('', () => selectField(id));
    row.classList.add('list-row');
    let drawn = '';
    return {
      row,
      update({ label, type, review_status }) {
        const isSelected = editor.selected === id;
        const facts = `${isSelected} ${type} ${review_status} ${label}`;
        if (facts === drawn) return;
        drawn = facts;
        row.classList.toggle('active', isSelected);
        row.ariaPressed = String(isSelected);
        row.replaceChildren(
          h('span.meta', h('span.name', { dir: 'auto' }, label), h('span.sub', typeLabel(type))),
          ...(review_status === 'pending' ? [badge(t('Needs review'), 'warn')] : []),
        );
      },
    };
  });

  const annotations = annotationsPanel(editing, documents);
  const next = button(
    t('Continue'),
    () => {
      editor.step = 'delivery';
      changed();
    },
    { kind: 'primary' },
  );
  const side = h(
    'aside.ct-side.ns-stack',
    form.node,
    h('section.ns-card.ns-stack', count.node, list),
    annotations.node,
    next,
  );
  const main = h('.ct-main.ns-stack', files.node, bar.node, review.node, pages.node);
  const node = h('.ct-columns', main, side);
  takeFilesIn(node, (dropped) => void upload(dropped));

  return {
    node,
    update() {
      if (!fillers(spec).some(({ id }) => id === editor.assignee))
        editor.assignee = fillers(spec)[0]?.id ?? '';
      files.update();
      const isEmpty = !documents().length;
      bar.node.hidden = side.hidden = isEmpty;
      node.classList.toggle('alone', isEmpty);
      bar.update();
      review.update();
      pages.update();
      form.update();
      count.update();
      rows.show(spec.fields);
      annotations.update();
    },
    leave: pages.leave,
  };
}
