// All public apps as cards, narrowed by a search.
import { replaceRows } from '../../shared/replace-rows.ts';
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
  let apps: PublicApp[] = [];
  /** By their apps' records. A card stays while its app is the same, so that no picture blinks. */
  let cards = new Map<string, HTMLElement>();
  let search = '';

  function show(all: PublicApp[]) {
    apps = all;
    const before = cards;
    cards = new Map(
      apps.map((app) => {
        const record = JSON.stringify(app);
        return [record, before.get(record) ?? appCard(ctx, app, () => onPick(current(app)))];
      }),
    );
    onCount(apps.length);
    narrow();
    return content;
  }

  const current = (app: PublicApp) => apps.find(({ id }) => id === app.id) ?? app;

  function narrow() {
    const found = apps.filter((app) => matches(app, search));
    replaceRows(
      grid,
      found.flatMap((app) => cards.get(JSON.stringify(app)) ?? []),
      'app',
    );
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
    focusCard: (id: string) =>
      [...cards.values()]
        .find(({ dataset }) => dataset.app === id)
        ?.querySelector('button')
        ?.focus(),
  };
}
