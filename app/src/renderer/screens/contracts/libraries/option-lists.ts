// The option library: choices for drop-down fields, which are copied into documents. A spreadsheet can be imported.
import { route } from '../../../../shared/platform-path.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { rowsAnew } from '../../../shared/long-list.ts';
import { button, field, fill, h, livePart, pickFiles, textarea, toast } from '../../kits/making/index.ts';
import { check, errNote, muted, numberInput, textInput, type View } from '../parts.ts';
import { readingOf } from '../reading.ts';
import type { OptionList } from '../routes.ts';
import type { Shell } from '../shell.ts';
import { t } from '../words.ts';

/** How many revisions the platform sends at a time. */
const PAGE = 50;

const newList = (): OptionList => ({ id: '', title: '', options: [], archived: false, revision: 0 });

export function optionListsView(shell: Shell): View {
  const { api, ctx } = shell;
  const { wid } = shell.state;
  const beginOpening = ctx.newest();
  let isArchive = false;
  const { state, read: load } = readingOf(
    shell,
    () => api.optionLists(wid, isArchive),
    () => rows.update(),
  );

  const lists = rowsAnew<OptionList>(
    () => h('.ns-stack'),
    (list) => {
      const made = button(
        h(
          'span.meta',
          h('span.name', { dir: 'auto' }, list.title),
          h('span.sub', `${list.options.length} · ${t('Revision')} ${list.revision}`),
        ),
        () => open(list.id),
      );
      made.classList.add('list-row');
      return made;
    },
  );
  const rows = livePart(
    'ns-stack',
    () => [state.answer, String(state.failure ?? '')],
    () => [
      !!state.failure && errNote(state.failure, load),
      !!state.answer && lists(state.answer),
      state.answer?.length === 0 && h('p.empty', t('No saved option lists yet.')),
    ],
  );
  const overview: HTMLElement = h(
    '.ns-stack',
    h(
      '.ns-row',
      h('h3.ns-grow', t('Option library')),
      shell.canEdit() &&
        button(t('New option list'), () => show(newList(), []), { kind: 'primary', icon: 'plus' }),
    ),
    muted(t('Options are copied into this document. Library changes will not alter it.')),
    check(
      false,
      t('Archive (place)'),
      (on) => {
        isArchive = on;
        void load();
      },
      { 'data-passing': '' },
    ),
    rows.node,
  );
  const node = h('div', overview);

  const open = (id: string) =>
    shell.attempt(async () => {
      const isWanted = beginOpening();
      const [list, versions] = await Promise.all([api.optionList(wid, id), api.optionListVersions(wid, id)]);
      if (isWanted()) show(list, versions);
    });
  const show = (list: OptionList, versions: OptionList[]): void =>
    void fill(node, openList(shell, list, versions, { back: () => fill(node, overview), saved: load }));

  void load();
  return { node };
}

interface Ways {
  back(): void;
  /** Called after a save, since the overview of all option lists is then out of date. */
  saved(): unknown;
}

function openList(
  shell: Shell,
  first: OptionList,
  firstVersions: OptionList[],
  { back, saved }: Ways,
): HTMLElement {
  const { api, state } = shell;
  const { wid } = state;
  const readOnly = !shell.canEdit();
  let list = structuredClone(first);
  let versions = firstVersions;

  const title = textInput(list.title, (value) => (list.title = value), { maxLength: 200, readOnly });
  const options = textarea({ rows: 8, value: list.options.join('\n'), readOnly });
  options.oninput = () => (list.options = options.value.split('\n'));
  const importing = importPart(shell, (found) => {
    list.options = [...found];
    options.value = found.join('\n');
    options.focus();
  });

  const save = (body: object) => kept.save(() => shell.attempt(() => write(body)));
  async function write(body: object) {
    const answer = await api.saveOptionList(wid, list.id, body);
    if ('restore_revision' in body) kept.end();
    // text typed during the save stays
    kept.mergeRecord({ title: answer.title, options: answer.options.join('\n') });
    list = { ...answer, title: title.value, options: options.value.split('\n') };
    importing.clear();
    toast(t('Saved'), 'ok');
    versions = await api.optionListVersions(wid, list.id).catch(() => []);
    acts.update();
    history.update();
    void saved();
  }

  const acts = livePart(
    'ns-row',
    () => [list.id, list.archived],
    () =>
      !readOnly && [
        button(t('Save'), () => save(list), { kind: 'primary' }),
        !!list.id &&
          button(
            t(list.archived ? 'Restore' : 'Archive'),
            () => save({ ...list, archived: !list.archived }),
            {
              kind: 'plain',
            },
          ),
      ],
  );

  const loadEarlier = () =>
    shell.attempt(async () => {
      versions = [...versions, ...(await api.optionListVersions(wid, list.id, versions.at(-1)?.revision))];
      history.update();
    });
  const history = livePart(
    '',
    () => [versions, list.revision],
    () =>
      versions.length > 0 &&
      h(
        'details.ct-fold',
        h('summary', t('Revision history')),
        h(
          'ul.ct-lines',
          versions.map(({ revision, title: name, options: of }) =>
            h(
              'li',
              h(
                'span.ns-grow',
                { 'data-row-name': '' },
                `${t('Revision')} ${revision} · `,
                h('bdi', name),
                ` · ${of.length}`,
              ),
              !readOnly &&
                revision !== list.revision &&
                button(t('Restore'), () => save({ revision: list.revision, restore_revision: revision }), {
                  small: true,
                }),
            ),
          ),
        ),
        versions.length % PAGE === 0 && button(t('Load earlier revisions'), loadEarlier, { kind: 'plain' }),
      ),
  );

  const node = h(
    '.ns-stack',
    h('div', button(t('Back'), back, { small: true })),
    h('h3', t('Option library')),
    field(t('Name'), title),
    field(
      t('One option per line'),
      options,
      t('Enter 1 to 100 distinct options, up to 150 characters each.'),
    ),
    !readOnly && importing.node,
    acts.node,
    history.node,
  );
  const kept = keepFields(node, {
    ...shell.ctx.host.copyOf(
      'option list',
      first.id,
      route`/api/contracts/workspaces/${wid}/option-lists/${first.id}`,
    ),
    fields: { title, options },
  });
  node.firstElementChild!.after(earlierChangesNote(kept, kept.fill) ?? '');
  return node;
}

function importPart(shell: Shell, take: (options: string[]) => void) {
  const { wid } = shell.state;
  let file: File | null = null;
  let found: string[] | undefined;
  let column = 1;
  let sheet = 1;
  let skipHeader = false;

  async function choose() {
    const picked = await pickFiles('.csv,.xlsx');
    if (!picked) return;
    file = picked;
    found = undefined;
    part.update();
  }
  const preview = () =>
    shell.attempt(async () => {
      const asked = file;
      if (!asked) return;
      const answer = await shell.api.importOptions(wid, asked, {
        column: String(column),
        sheet_index: String(sheet - 1),
        skip_header: String(skipHeader),
      });
      if (file !== asked) return;
      found = answer;
      part.update();
    });

  const columnField = field(
    t('Column number'),
    numberInput(column, 1, 20, (value) => (column = value)),
  );
  const sheetField = field(
    t('Sheet number'),
    numberInput(sheet, 1, 20, (value) => (sheet = value)),
  );
  const skip = check(false, t('Skip the header row'), (on) => (skipHeader = on));
  const part = livePart(
    'ns-stack',
    () => [file?.name, file?.lastModified, found],
    () => [
      muted(t('Choose a CSV or XLSX file.')),
      h(
        '.ns-row',
        button(t('Upload a file'), choose, { kind: 'plain', icon: 'file' }),
        file && h('bdi', file.name),
      ),
      h('.ct-fields', columnField, /\.xlsx$/i.test(file?.name ?? '') && sheetField),
      skip,
      h('div', button(t('Preview'), preview, { kind: 'plain', disabled: !file })),
      found && [
        h(
          'ol',
          found.map((option) => h('li', { dir: 'auto' }, option)),
        ),
        h(
          'div',
          button(t('Replace the draft options'), () => found && take(found), { kind: 'plain' }),
        ),
      ],
    ],
  );
  return {
    node: h('details.ct-fold', h('summary', t('Import option list')), part.node),
    clear() {
      found = undefined;
      part.update();
    },
  };
}
