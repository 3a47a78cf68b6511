// All public apps as cards, with a search.
import { longList } from '../../shared/long-list.ts';
import { emptyNote, fill, h, loadedView, skeletons, type ScreenContext } from '../host/index.ts';
import { appCard } from './app-card.ts';
import { matches, type PublicApp } from './public-apps.ts';
import { listApps } from './routes.ts';
import { t } from './words.ts';

interface Listener {
  onCount(count: number): void;
  onPick(app: PublicApp): void;
}

export function appList(ctx: ScreenContext, { onCount, onPick }: Listener) {
  const grid = h('ul.ns-cards');
  const note = h('div', { role: 'status' });
  const content = h('div', grid, note);
  /** The cards of unchanged apps are reused, so that their images don't flicker. */
  const cards = longList<PublicApp>(grid, (app) => appCard(ctx, app, () => onPick(current(app))));
  let apps: PublicApp[] = [];
  let search = '';

  function show(all: PublicApp[]) {
    apps = all;
    onCount(apps.length);
    narrow();
    return content;
  }

  const current = (app: PublicApp) => apps.find(({ id }) => id === app.id) ?? app;

  function narrow() {
    const found = apps.filter((app) => matches(app, search));
    cards.show(found);
    if (found.length) fill(note);
    else
      fill(note, search.trim() ? emptyNote(t('empty_search')) : emptyNote(t('empty_title'), t('empty_text')));
  }

  const view = loadedView(ctx, {
    key: 'list',
    load: () => listApps(ctx),
    paint: show,
    waiting: skeletons(3, t('loading_list')),
    failed: t('list_error'),
  });

  return {
    ...view,
    search(text: string) {
      search = text;
      narrow();
    },
    setRemixCount: (id: string, remix_count: number) =>
      void show(apps.map((app) => (app.id === id ? { ...app, remix_count } : app))),
    focusCard(id: string) {
      cards.reach((app) => app.id === id);
      grid.querySelector<HTMLElement>(`[data-id="${CSS.escape(id)}"] button`)?.focus();
    },
  };
}
