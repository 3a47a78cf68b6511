// "Write or paste a contract": a title and a formatted text, from which the platform makes a document.
import { writingDirection } from '../../../../shared/languages.ts';
import { whileLocked } from '../../../controls/locked-form.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { button, field, h, select } from '../../kits/making/index.ts';
import { errorWords, problem } from '../errors.ts';
import { loading, muted, textInput } from '../parts.ts';
import { t } from '../words.ts';
import type { AgreementArea } from './agreement-area.ts';
import type { Editing } from './editing.ts';
import { addDocument } from './state.ts';

export async function composeDialog({ shell, editor, changed }: Editing) {
  const { spec, wid } = editor;
  const { ctx, api } = shell;
  let area: AgreementArea | undefined;

  /** Stores the text with the contract, so that the owner can leave the screen and go on writing later. */
  function keep() {
    editor.writing = { title: title.value, text: area?.content() ?? editor.writing?.text };
    shell.storeEditor(editor);
  }
  const title = textInput(editor.writing?.title ?? spec.title, keep, { maxLength: 200 });
  const paper = h('.ct-paper', loading());
  const tables = h('p.ck-warn', { role: 'status' });
  const why = h('p.failure', { role: 'alert' });
  const tools = toolbar(() => area);
  const clauses = select([{ value: '', label: t('Insert from clause library') }], '', {
    ariaLabel: t('Insert from clause library'),
  });

  /** Makes a document of the text. If that fails, the dialog stays open with the text. */
  async function create() {
    const name = title.value.trim();
    const missing = !name ? 'title_required' : area?.text() ? '' : 'document_text_missing';
    why.textContent =
      missing === 'document_text_missing'
        ? t('Write the agreement first.')
        : missing && errorWords(problem(missing));
    if (missing) return name ? area?.focus() : title.focus();
    paper.inert = true; // text typed during the request would be left out
    try {
      const file = await whileLocked(dialog.node, () => api.compose(wid, name, area!.html(), spec.language));
      editor.writing = undefined;
      spec.title = name;
      addDocument(editor, file);
      dialog.close();
      changed();
    } catch (failure) {
      sayFailed(why, failure, errorWords(failure));
    }
    paper.inert = false;
  }

  const dialog = ctx.host.dialog({
    title: t('Write or paste a contract'),
    class: 'wide ct-agreement',
    body: [
      field(t('Contract title'), title),
      h(
        '.field',
        h('span', t('Agreement content')),
        h('.ct-toolbar', { role: 'toolbar', ariaLabel: t('Text formatting') }, tools, clauses),
        paper,
      ),
      tables,
      muted(
        t('Format text and change paragraph direction. Preview the document before adding signature fields.'),
      ),
      why,
    ],
    actions: [
      button(t('Cancel'), leave, { kind: 'plain' }),
      button(t('Create document'), create, { kind: 'primary' }),
    ],
    mayClose,
  });
  async function mayClose() {
    if (!editor.writing) return true;
    const word = t('Discard text');
    if (!(await ctx.confirmDo(word, t('The text you wrote isn’t saved yet.'), word))) return false;
    editor.writing = undefined;
    changed();
    return true;
  }
  async function leave() {
    if (await mayClose()) dialog.close();
  }

  void api
    .clauses(wid, false)
    .then((found) => {
      clauses.append(...found.map(({ id, title: name }) => h('option', { value: id }, name)));
      clauses.onchange = () => {
        const clause = found.find(({ id }) => id === clauses.value);
        clauses.value = '';
        if (clause) area?.insert(clause.content);
      };
    })
    .catch(() => {}); // the agreement can be written without clauses

  try {
    const { openArea } = await import('./agreement-area.ts');
    if (!dialog.node.open) return;
    paper.replaceChildren();
    area = openArea(paper, {
      label: t('Agreement content'),
      placeholder: t('Write or paste your agreement here'),
      dir: writingDirection(spec.language),
      onTable: () =>
        (tables.textContent = t('Pasted tables are arranged as paragraphs. Review the text and layout.')),
      content: editor.writing?.text,
      onEdit: keep,
    });
    if (title.value) area.focus();
  } catch (failure) {
    paper.replaceChildren(h('p', errorWords(failure)));
  }
  await dialog.closed;
  area?.end();
}

function toolbar(area: () => AgreementArea | undefined) {
  /** Makes a button. Pressing it must not lose the selection in the text. */
  const act = (sign: string, word: string, run: (one: AgreementArea) => unknown, look = '') => {
    const made = button(
      h('span', { class: look, ariaHidden: 'true' }, sign),
      () => {
        const one = area();
        if (one) run(one);
      },
      { title: t(word), small: true },
    );
    made.ariaLabel = t(word);
    made.onmousedown = (event) => event.preventDefault();
    return made;
  };
  const choice = (
    word: string,
    options: [value: string, word: string][],
    run: (one: AgreementArea, value: string) => unknown,
  ) => {
    const box = select(
      [{ value: '', label: t(word) }, ...options.map(([value, label]) => ({ value, label: t(label) }))],
      '',
      { ariaLabel: t(word) },
    );
    box.onchange = () => {
      const { value } = box;
      box.value = '';
      const one = area();
      if (one && value) run(one, value);
    };
    return box;
  };
  return [
    choice(
      'Paragraph style',
      [
        ['p', 'Normal text'],
        ['1', 'Heading 1'],
        ['2', 'Heading 2'],
        ['3', 'Heading 3'],
      ],
      (one, level) => one.block(level),
    ),
    act('B', 'Bold', (one) => one.toggle('bold'), 'ct-bold'),
    act('I', 'Italic', (one) => one.toggle('italic'), 'ct-italic'),
    act('U', 'Underline', (one) => one.toggle('underline'), 'ct-underline'),
    act('S', 'Strikethrough', (one) => one.toggle('strike'), 'ct-strike'),
    act('1.', 'Numbered list', (one) => one.list(true)),
    act('•', 'Bulleted list', (one) => one.list(false)),
    choice(
      'Text alignment',
      [
        ['left', 'Default'],
        ['right', 'Right'],
        ['center', 'Center'],
        ['justify', 'Justify'],
      ],
      (one, side) => one.align(side),
    ),
    choice(
      'Paragraph direction',
      [
        ['default', 'Default'],
        ['rtl', 'Right to left'],
        ['ltr', 'Left to right'],
      ],
      (one, way) => one.direct(way === 'default' ? '' : way),
    ),
    act('⌫', 'Clear formatting', (one) => one.clear()),
  ];
}
