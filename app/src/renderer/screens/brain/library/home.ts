// The library: folders and notebooks as cards, a search through all notebooks, and an area to drop files on.
import { openMenu, type MenuItem } from '../../../controls/floating-menu.ts';
import { panelSearch } from '../../../controls/panel-search.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { longList } from '../../../shared/long-list.ts';
import { searchable } from '../../../words/searchable.ts';
import { fill, h, loadedView, skeletons } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import { dropArea } from '../intake/drop-area.ts';
import { homeBatches } from '../intake/home-batch.ts';
import type { Folder, LibraryAnswer, Notebook } from '../routes/index.ts';
import { t } from '../words.ts';
import { folderCard, notebookCard, takeCards } from './cards.ts';
import type { Changes } from './changes.ts';
import { asTree, countIn, folderPath } from './folders.ts';

type Card = { id: string; folder: Folder & { count: number } } | { id: string; notebook: Notebook };

interface HomeActs {
  openBin(): void;
  openWebhooks(): void;
  openAccessLog(): void;
  openFailedSources(): void;
}

export function libraryHome(brain: Brain, changes: Changes, acts: HomeActs) {
  const { ctx, routes, library } = brain;
  const batches = homeBatches(brain, changes);

  /** Titles prepared for the search when the library is read, not at each keystroke. */
  let titles: { notebook: Notebook; title: string }[] = [];

  const path = h('nav.brain-path', { ariaLabel: t('folder_path') });
  const grid = h('.ns-cards');
  const empty = h('p.empty');
  const listing = h('div', grid, empty);
  const shownCards = longList<Card>(grid, (card) =>
    'folder' in card
      ? folderCard(changes, card.folder, () => openFolder(card.folder.id))
      : notebookCard(changes, card.notebook, () => brain.openNotebook(card.notebook)),
  );

  const search = panelSearch({
    name: () => t('search_notebooks'),
    value: '',
    onType: () => showList({ anew: true }),
    clearFilters() {},
  });

  const view = loadedView(ctx, {
    key: 'home',
    load: routes.readLibrary,
    waiting: skeletons(3, t('loading_notebooks')),
    failed: t('library_failed'),
    paint(answer: LibraryAnswer) {
      library.held = { ...answer, folders: asTree(answer.folders) };
      titles = answer.notebooks.map((notebook) => ({ notebook, title: searchable(notebook.title) }));
      // the open folder may have been deleted elsewhere
      if (!library.held.folders.some(({ id }) => id === library.folder)) library.folder = '';
      keepingFocus(() => {
        showPath();
        showList();
      });
      return listing;
    },
  });

  function cards(): Card[] {
    const { notebooks, folders } = library.held;
    const wanted = searchable(search.input.value.trim());
    const asCard = (notebook: Notebook) => ({ id: notebook.id, notebook });
    if (wanted)
      return titles.filter(({ title }) => title.includes(wanted)).map(({ notebook }) => asCard(notebook));
    const counts = countIn(folders, notebooks);
    return [
      ...folders
        .filter(({ parent_id }) => parent_id === library.folder)
        .map((folder) => ({ id: folder.id, folder: { ...folder, count: counts.get(folder.id) ?? 0 } })),
      ...notebooks.filter(({ folder_id }) => placeOf(folder_id) === library.folder).map(asCard),
    ];
  }

  /** A notebook whose folder was deleted is shown at the top level. */
  function placeOf(folder: string) {
    return library.held.folders.some(({ id }) => id === folder) ? folder : '';
  }

  function showList(how?: { anew: boolean }) {
    const shown = cards();
    shownCards.show(shown, how);
    empty.hidden = shown.length > 0;
    const isNew = !library.held.notebooks.length && !library.folder;
    empty.textContent = t(search.input.value.trim() ? 'no_match' : isNew ? 'empty_library' : 'empty_folder');
  }

  function showPath() {
    const { folders } = library.held;
    const step = (name: string, id: string) => {
      const way = button('ghost tiny-btn', undefined, () => openFolder(id));
      way.append(h('bdi', name));
      if (id === library.folder) way.ariaCurrent = 'location';
      takeCards(way, changes, id);
      return way;
    };
    const open = folderPath(folders, library.folder);
    path.hidden = !folders.length;
    fill(
      path,
      step(t('all_notebooks'), ''),
      open.map(({ id, name }) => [iconEl('chevron', 12), step(name, id)]),
    );
  }

  function openFolder(id: string) {
    library.folder = id;
    search.input.value = '';
    keepingFocus(() => {
      showPath();
      showList({ anew: true });
    });
  }

  /** If the focused element disappears, the open folder's step in the path gets the focus. */
  function keepingFocus(show: () => void) {
    const hadFocus = [path, listing].some((part) => part.contains(document.activeElement));
    show();
    if (hadFocus && document.activeElement === document.body)
      path.querySelector<HTMLElement>('[aria-current]')?.focus({ preventScroll: true });
  }

  function moreItems(): MenuItem[] {
    const { enabled, items } = library.held.bin;
    return [
      { label: t('webhooks'), icon: 'bolt', run: acts.openWebhooks },
      { label: t('access_log'), icon: 'list', run: acts.openAccessLog },
      brain.administrator.is && { label: t('failed_docs'), icon: 'warning', run: acts.openFailedSources },
      enabled && {
        label: t('trash'),
        icon: 'trash',
        aside: items.length ? String(items.length) : undefined,
        run: acts.openBin,
      },
    ];
  }

  const more = button('', t('more'), () => openMenu(more, moreItems(), { align: 'end' }));
  more.ariaHasPopup = 'menu';
  const newNotebook = h(
    'button.primary',
    { type: 'button', onclick: changes.newNotebook },
    iconEl('plus', 14),
    t('new_notebook'),
  );
  const node = h(
    '.ns-page.wide.brain-home',
    h('div', h('h2', t('home_title')), h('p.muted', t('home_sub'))),
    h('.ns-row', search.node, newNotebook, button('', t('new_folder'), changes.newFolder), more),
    dropArea(ctx, { title: t('drop_here'), hint: t('drop_home_sub'), onFiles: batches.take }),
    batches.node,
    path,
    view.node,
  );
  search.node.classList.add('ns-grow');
  path.hidden = true;
  return { node, reload: view.reload, takeFiles: batches.take };
}
