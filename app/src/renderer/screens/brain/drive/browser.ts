// Google Drive's folders with a search, to choose files for an import.
import { busyButton } from '../../../controls/busy-button.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { joined } from '../../../words/figures.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { errorText, fill, fmtDay, h, searchInput } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import { sizeText } from '../notebook/source-facts.ts';
import type { DriveItem } from '../routes/index.ts';
import type { sheetLife } from '../sheet-life.ts';
import { t } from '../words.ts';
import { driveChoice } from './choice.ts';

const PAGE = 50;

export function driveBrowser(
  { ctx, routes, attempt }: Brain,
  most: number,
  life: ReturnType<typeof sheetLife>,
  bring: (ids: string[]) => Promise<unknown>,
) {
  const choice = driveChoice(most);
  const begin = life.newest();
  let path = [{ id: '', name: t('my_drive') }];
  let search = '';
  /** The tick boxes of the files shown, by file id. */
  const ticks = new Map<string, HTMLInputElement>();

  const steps = h('nav.brain-path', { ariaLabel: t('folder_path') });
  const rows = h('ul.panel-rows');
  const more = h('div');
  const count = h('span.ns-faint.ns-grow', { role: 'status' });
  const importing = busyButton('primary', t('import'), () => bring(choice.ids()));

  const box = searchInput(t('search_drive'));
  function onsubmit(event: Event) {
    event.preventDefault();
    search = box.value.trim();
    void list();
  }

  /**
   * Shows how many files are chosen. `leftOut` is the text to show if an added folder has more files than can be
   * chosen.
   */
  function showChoice(leftOut = '') {
    for (const [id, tick] of ticks) tick.checked = choice.has(id);
    const n = choice.ids().length;
    fill(count, t('n_selected', { n, max: most }), leftOut && h('strong.brain-left-out', leftOut));
    importing.disabled = !n;
  }

  function enter(folders: typeof path) {
    path = folders;
    fill(
      steps,
      path.map(({ name }, at) => [
        at > 0 && iconEl('chevron', 12),
        button('ghost tiny-btn', name, () => enter(path.slice(0, at + 1))),
      ]),
    );
    return list();
  }

  /** Reads the first page of the open folder, or the page that the token `page` stands for. */
  async function list(page = '') {
    const isWanted = begin();
    if (!page) fill(rows, h('li', loadingNote()));
    fill(more);
    try {
      const answer = await routes.listDrive({ folder: path.at(-1)!.id, search, page, size: PAGE });
      if (!isWanted()) return;
      if (!page) ticks.clear();
      const found = answer.files.map(itemRow);
      if (page) rows.append(...found);
      else fill(rows, found.length ? found : h('li.empty', t(search ? 'no_match' : 'folder_empty')));
      if (answer.next)
        fill(
          more,
          busyButton('', t('load_more'), () => list(answer.next)),
        );
    } catch (failure) {
      if (!isWanted()) return;
      const sentence = h('p.write-why', { role: 'alert' }, errorText(failure, t('drive_failed')));
      if (!page) fill(rows);
      fill(
        more,
        sentence,
        busyButton('', t('request_retry'), () => list(page)),
      );
    }
  }

  const addAll = ({ id, name }: DriveItem) =>
    attempt(async () => {
      const before = choice.ids().length;
      let leftOut = '';
      try {
        const isAll = await choice.addFolder(id, (wanted) => routes.listDrive(wanted));
        if (!isAll && choice.ids().length === before) ctx.toast(t('drive_full', { max: most }));
        else if (!isAll)
          leftOut = t('drive_left_out', {
            folder: inOwnDirection(name),
            file: inOwnDirection(choice.lastName()),
          });
      } finally {
        showChoice(leftOut);
      }
    });

  function itemRow(item: DriveItem) {
    const { id, name, is_folder, can_import } = item;
    if (is_folder)
      return h(
        'li.brain-choice',
        h(
          'button.list-row',
          { type: 'button', onclick: () => enter([...path, { id, name }]) },
          iconEl('folder', 16),
          h('bdi', { 'data-row-name': '' }, name),
        ),
        busyButton('tiny-btn', t('select_folder_contents'), () => addAll(item)),
      );

    const tick = h('input', { type: 'checkbox', checked: choice.has(id), disabled: !can_import });
    ticks.set(id, tick);
    tick.onchange = () => {
      if (!tick.checked) choice.remove(id);
      else if (!choice.add(item)) ctx.toast(t('drive_full', { max: most }));
      showChoice();
    };
    const facts = joined(sizeText(item.size), fmtDay(item.modified), !can_import && t('drive_no_import'));
    return h('li', h('label.brain-choice', tick, h('span', h('bdi', name), h('span.ns-faint', facts))));
  }

  showChoice();
  void enter(path);
  return h(
    '.ns-stack',
    h('form', { onsubmit }, box),
    steps,
    rows,
    more,
    h('.ns-row.brain-drive-foot', count, importing),
  );
}
