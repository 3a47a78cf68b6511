import { keepFields } from '../../../controls/kept-fields.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { endCopies, openCopy, type WorkingCopy } from '../../../controls/working-copy.ts';
import { fill, h, repaint } from '../../host/index.ts';
import { button, download, field, input, pickFiles, textarea } from '../../kits/making/index.ts';
import { finder } from '../parts.ts';
import { t } from '../words.ts';
import { LONGEST_TEXT, MOST_REQUESTS, type SavedRequest } from './record.ts';
import {
  addPack,
  filledIn,
  LARGEST_PACK,
  LONGEST_TITLE,
  packText,
  readPack,
  variablesOf,
  type Packed,
} from './saved-requests.ts';
import type { LibraryWindow, TabView } from './tab.ts';

const BEGINNING = 120;

/** Saved requests, with variables that the owner fills in. Packs of requests can be saved as files and read again. */
export function requestsTab(window: LibraryWindow): TabView {
  const { room, say, askBeforeLeaving, useText, mayLeave } = window;
  const { library } = room;
  const { ctx } = room;
  const all = () => library.current.templates;
  const isFull = () => all().length >= MOST_REQUESTS;
  let query = '';
  let editing = '';

  const name = input({ maxLength: LONGEST_TITLE, oninput: typed });
  const text = textarea({ rows: 3, maxLength: LONGEST_TEXT, oninput: typed });
  const line = h('div');
  const save = button(t('cr_wr_lib_save_request'), saveRequest, { kind: 'primary' });
  const formName = h('summary');
  const form = h(
    'details.wr-fold',
    formName,
    h(
      '.ns-stack',
      line,
      field(t('name'), name),
      field(t('cr_wr_lib_request'), text, t('cr_wr_lib_variables')),
      h('.ns-row', save),
    ),
  );
  const list = h('ul.wr-rows', { tabIndex: -1 });
  const none = h('p.ns-faint', { role: 'status' });
  const filling = h('div');

  let copy: WorkingCopy<{ title: string; text: string }>;
  openForm(undefined, window.savesBoxText ? window.boxText().slice(0, LONGEST_TEXT) : '');

  /** Opens the form for `request`, or for a new request that may begin with the text of the message box. */
  function openForm(request?: SavedRequest, boxText = '') {
    const place = boxText
      ? ctx.host.copyOf('request of the message box')
      : ctx.host.copyOf('request', request?.id);
    const opened = openCopy(place, { title: request?.title ?? '', text: request?.text ?? boxText });
    // drop what was left in this form at an earlier visit, if the message box held another text then
    if (boxText && opened.clashes().length) opened.end();
    copy = opened;
    askBeforeLeaving(opened);
    editing = request?.id ?? '';
    function show(value: { title: string; text: string }) {
      [name.value, text.value] = [value.title, value.text];
      paintForm();
    }
    fill(line, earlierChangesNote(opened, show));
    show(opened.value());
    form.open = !!request || !!boxText || opened.isBegun();
  }

  function typed() {
    copy.change({ title: name.value, text: text.value });
    paintForm();
  }

  function paintForm() {
    fill(formName, t(editing ? 'cr_wr_lib_edit_request' : 'cr_wr_lib_new_request'));
    save.disabled = !name.value.trim() || !text.value.trim() || (!editing && isFull());
  }

  function saveRequest() {
    const request = { title: name.value.trim(), text: text.value.trim() };
    if (!request.title || !request.text) return;
    const isSaved = library.update(({ templates }) => {
      const held = templates.find(({ id }) => id === editing);
      if (held) return void Object.assign(held, request);
      // a request that was removed meanwhile is added again
      if (templates.length >= MOST_REQUESTS) return false;
      templates.push({ id: crypto.randomUUID(), ...request });
    });
    say(t('saved'));
    if (!isSaved) return;
    copy.end();
    openForm();
    paint();
  }

  function change(act: (templates: SavedRequest[]) => unknown) {
    library.update(({ templates }) => act(templates));
    say('');
    paint();
  }

  function paint() {
    const isFound = finder(query);
    const found = all().filter((one) => isFound(`${one.title} ${one.text}`));
    fill(none, !found.length && t(all().length ? 'cr_wr_no_matches' : 'cr_wr_lib_no_requests'));
    repaint(list, () => found.map(row));
    paintForm();
    packs.paint();
  }

  function row(request: SavedRequest) {
    const small = { small: true } as const;
    return h(
      'li.ns-stack',
      h('b', { dir: 'auto', 'data-row-name': '' }, request.title),
      h(
        'details',
        h(
          'summary',
          { dir: 'auto' },
          request.text.slice(0, BEGINNING) + (request.text.length > BEGINNING ? '…' : ''),
        ),
        h('p.ck-lines', { dir: 'auto' }, request.text),
      ),
      h(
        '.ns-row',
        button(t('cr_wr_lib_insert'), () => showFilling(request), { ...small, kind: 'plain' }),
        button(t('edit'), () => startEditing(request), small),
        button(t('ck_duplicate'), () => duplicate(request), { ...small, disabled: isFull() }),
        button(t('w:common.remove'), () => remove(request), { ...small, kind: 'danger' }),
      ),
    );
  }

  async function startEditing(request: SavedRequest) {
    if (!(await mayLeave())) return;
    openForm(request);
    name.focus();
  }

  function duplicate({ title, text: copied }: SavedRequest) {
    const suffix = ` (${t('cr_wr_lib_copy_suffix')})`;
    const room = Math.min(90, LONGEST_TITLE - suffix.length);
    change((templates) => {
      if (templates.length >= MOST_REQUESTS) return false;
      return templates.push({ id: crypto.randomUUID(), title: title.slice(0, room) + suffix, text: copied });
    });
  }

  async function remove({ id }: SavedRequest) {
    const isSure = await ctx.confirmDo(
      t('cr_wr_lib_templates'),
      t('cr_wr_lib_delete_request'),
      t('w:common.delete'),
    );
    if (!isSure) return;
    for (const kind of ['request', 'request values']) endCopies(ctx.host.copyOf(kind, id));
    change((templates) => {
      const at = templates.findIndex((one) => one.id === id);
      if (at >= 0) templates.splice(at, 1);
    });
  }

  function showFilling(request: SavedRequest) {
    const names = variablesOf(request.text);
    if (!names.length) return useText(request.text);
    const values = new Map<string, string>();
    const boxes = names.map((variable) => {
      const box = input();
      box.oninput = () => values.set(variable, box.value);
      return box;
    });
    async function insert() {
      if (names.some((variable) => !values.get(variable)?.trim())) return say(t('cr_wr_lib_missing'));
      if (!(await mayLeave())) return;
      kept.end();
      await useText(filledIn(request.text, values));
    }
    fill(
      filling,
      h(
        'section.ns-card.ns-stack',
        h('h3', { dir: 'auto' }, `${t('cr_wr_lib_values')}: ${request.title}`),
        boxes.map((box, at) => field(names[at]!, box)),
        h('.ns-row', button(t('cr_wr_lib_insert'), insert, { kind: 'primary' })),
      ),
    );
    const kept = keepFields(filling.firstElementChild as HTMLElement, {
      ...ctx.host.copyOf('request values', request.id),
      fields: Object.fromEntries(boxes.map((box, at) => [names[at]!, box])),
    });
    ctx.onLeave(kept.leave);
    boxes[0]?.focus();
  }

  const packs = packSection(window, paint);
  return {
    node: h('.ns-stack', form, filling, none, list, packs.node),
    search(wanted) {
      query = wanted;
      paint();
    },
  };
}

/** Exports and imports requests as a file. The owner sees the content of an import before adding it. */
function packSection({ room: { library }, kept }: LibraryWindow, onAdded: () => void) {
  const line = h('p', { role: 'status' });
  const held = h('div');
  const save = button(t('cr_wr_lib_export'), savePack, { kind: 'plain', small: true });
  const node = h(
    'details.wr-fold',
    h('summary', t('cr_wr_pk_title')),
    h(
      '.ns-stack',
      h('p.ns-faint', t('cr_wr_pk_hint')),
      h('.ns-row', save, button(t('cr_wr_pk_import'), open, { kind: 'plain', small: true })),
      held,
      line,
    ),
  );

  function tell(text: string, isTrouble = false) {
    fill(line, text);
    line.className = isTrouble ? 'ck-error' : '';
    node.open ||= !!text;
  }

  async function savePack() {
    const file = new Blob([packText(library.current.templates)], { type: 'application/json' });
    const isSaved = await download(file, 'zevovozo-requests.json');
    if (isSaved && file.size > LARGEST_PACK) tell(t('cr_wr_pk_too_large'), true);
  }

  async function open() {
    const file = await pickFiles('application/json,.json');
    if (!file) return;
    kept.pack = file.size > LARGEST_PACK ? undefined : readPack(await file.text());
    tell(kept.pack ? '' : t('cr_wr_pk_invalid'), true);
    paint();
  }

  function add(requests: Packed[]) {
    const isAdded = library.update(({ templates }) => addPack(templates, requests));
    if (isAdded) kept.pack = undefined;
    tell(t(isAdded ? 'cr_wr_pk_added' : 'cr_wr_pk_no_space'), !isAdded);
    onAdded();
  }

  function drop() {
    kept.pack = undefined;
    tell('');
    paint();
  }

  function paint() {
    save.disabled = !library.current.templates.length;
    const requests = kept.pack;
    fill(
      held,
      requests && [
        h('h3', `${t('cr_wr_pk_review')} (${requests.length})`),
        requests.map(({ title, text }) =>
          h('details', h('summary', { dir: 'auto' }, title), h('p.ck-lines', { dir: 'auto' }, text)),
        ),
        h(
          '.ns-row',
          button(t('cr_wr_pk_confirm'), () => add(requests), { kind: 'primary' }),
          button(t('cancel'), drop, { kind: 'plain' }),
        ),
      ],
    );
    node.open ||= !!requests;
  }

  return { node, paint };
}
