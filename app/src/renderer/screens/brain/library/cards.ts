// The cards of folders and notebooks, each with a menu. Cards can be dragged into folders.
import { dragAs, takeDrops } from '../../../controls/dragging.ts';
import { menuButton, offerMenu, type MenuItem } from '../../../controls/floating-menu.ts';
import { iconEl } from '../../../look/icons.ts';
import { fmtDay, h, type Child } from '../../host/index.ts';
import type { Folder, Notebook } from '../routes/index.ts';
import { t } from '../words.ts';
import type { Changes } from './changes.ts';

const CARD = 'application/json';

type Dragged = { kind: 'kb-item'; type: 'folder' | 'notebook'; id: string };

/** Cards dropped on `zone` move into `folder`; an empty id is the top level. */
export function takeCards(zone: HTMLElement, changes: Changes, folder: string) {
  takeDrops(zone, CARD, (data) => {
    const { kind, type, id } = readDragged(data);
    if (kind !== 'kb-item' || !id) return;
    void (type === 'folder' ? changes.moveFolder(id, folder) : changes.moveNotebook(id, folder));
  });
}

function readDragged(data: string): Partial<Dragged> {
  try {
    return Object(JSON.parse(data));
  } catch {
    return {}; // something else was dragged
  }
}

interface Card {
  dragged: Omit<Dragged, 'kind'>;
  name: string;
  menu: () => MenuItem[];
  open: () => unknown;
}

function card({ dragged, name, menu, open }: Card, ...lines: Child[]) {
  const face = h('button.ns-card', { type: 'button', onclick: open }, lines);
  dragAs(face, CARD, JSON.stringify({ kind: 'kb-item', ...dragged }));
  const more = menuButton('brain-card-more', menu, () => t('more_of', { name }));
  const node = h('.brain-card', face, more);
  offerMenu(node, menu);
  return { node, face };
}

export function folderCard(changes: Changes, folder: Folder & { count: number }, open: () => unknown) {
  const { id, name, count } = folder;
  const { node, face } = card(
    { dragged: { type: 'folder', id }, name, menu: () => changes.folderMenu(folder, open), open },
    h('span.brain-card-name', iconEl('folder', 16), h('bdi', name)),
    h('span.ns-faint', t(count === 1 ? 'n_notebooks_one' : 'n_notebooks', { n: count })),
  );
  takeCards(face, changes, id);
  return node;
}

export function notebookCard(changes: Changes, notebook: Notebook, open: () => unknown) {
  const { id, description, created_at } = notebook;
  const name = notebook.title || t('untitled');
  return card(
    { dragged: { type: 'notebook', id }, name, menu: () => changes.notebookMenu(notebook), open },
    h('span.brain-card-name', h('bdi', name)),
    description && h('span.brain-card-about.ns-lines', { dir: 'auto' }, description),
    created_at && h('span.ns-faint', fmtDay(created_at)),
  ).node;
}
