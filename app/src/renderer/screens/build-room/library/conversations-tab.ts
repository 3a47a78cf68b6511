import { fill, h, repaint } from '../../host/index.ts';
import { button, select } from '../../kits/making/index.ts';
import { finder } from '../parts.ts';
import type { Summary } from '../routes.ts';
import { t } from '../words.ts';
import type { Filing } from './record.ts';
import type { LibraryWindow, TabView } from './tab.ts';

const UNFILED: Filing = { folder: '', pinned: false, archived: false };

/** All conversations, which the owner can pin, archive and file in folders. */
export function conversationsTab({ room, conversation, actions, say, close }: LibraryWindow): TabView {
  const { library } = room;
  let query = '';
  let folder = '';
  let isArchive = false;
  const folders = select([], '', { ariaLabel: t('cr_wr_lib_folder'), 'data-passing': '' });
  folders.onchange = () => {
    folder = folders.value;
    paint();
  };
  const archive = h('input', { type: 'checkbox', 'data-passing': '' });
  archive.onchange = () => {
    isArchive = archive.checked;
    paint();
  };
  const count = h('p.ns-faint', { role: 'status' });
  const list = h('ul.wr-rows', { tabIndex: -1 });

  const filingOf = (id: string) => library.current.conversations.get(id) ?? UNFILED;

  function file(id: string, patch: Partial<Filing>) {
    library.update(({ conversations }) => {
      conversations.set(id, { ...(conversations.get(id) ?? UNFILED), ...patch });
    });
    say('');
    paint();
  }

  async function open(id: string) {
    if (await actions.choose(id)) close();
  }

  function paint() {
    const all = [...new Set([...library.current.conversations.values()].map((one) => one.folder))].filter(
      Boolean,
    );
    if (!all.includes(folder)) folder = '';
    fill(
      folders,
      h('option', { value: '' }, t('cr_wr_all')),
      ...all.map((name) => h('option', { value: name }, name)),
    );
    folders.value = folder;
    const isFound = finder(query);
    const found = room.history.filter(({ id, title }) => {
      const filing = filingOf(id);
      return (
        filing.archived === isArchive &&
        (!folder || filing.folder === folder) &&
        isFound(`${title} ${filing.folder}`)
      );
    });
    const isPinned = ({ id }: Summary) => filingOf(id).pinned;
    const rows = [...found.filter(isPinned), ...found.filter((one) => !isPinned(one))];
    fill(count, rows.length ? `${rows.length} ${t('cr_wr_lib_count')}` : t('cr_wr_no_matches'));
    repaint(list, () => rows.map(row));
  }

  function row({ id, title }: Summary) {
    const { pinned, archived, folder: filed } = filingOf(id);
    const name = title || t('cr_wr_lib_unnamed');
    const small = { small: true, kind: 'plain' } as const;
    const pinWord = t(pinned ? 'cr_wr_lib_unpin' : 'nav_pin');
    const pin = button('', () => file(id, { pinned: !pinned }), { ...small, icon: 'star', title: pinWord });
    pin.ariaPressed = String(pinned);
    const archiveWord = t(archived ? 'cr_wr_lib_restore' : 'archive');
    const box = h('input', {
      value: filed,
      dir: 'auto',
      maxLength: 80,
      placeholder: t('cr_wr_lib_folder'),
      ariaLabel: `${t('cr_wr_lib_folder')}: ${name}`,
    });
    box.onchange = () => file(id, { folder: box.value.trim() });
    return h(
      'li.ns-row',
      h(
        'button.ghost.ns-grow.wr-open',
        { type: 'button', onclick: () => open(id), ariaCurrent: id === conversation.state.id && 'true' },
        h('bdi', { 'data-row-name': '' }, name),
      ),
      box,
      pin,
      button('', () => file(id, { archived: !archived }), {
        ...small,
        icon: archived ? 'rewind' : 'archive',
        title: archiveWord,
      }),
    );
  }

  return {
    node: h(
      '.ns-stack',
      h(
        '.ns-row',
        button(t('new_chat'), () => open(''), { kind: 'plain', icon: 'plus' }),
        folders,
        h('label.ns-row', archive, t('cr_wr_lib_archived')),
      ),
      count,
      list,
    ),
    search(wanted) {
      query = wanted;
      paint();
    },
  };
}
