// The social hub: content from an idea to a published post and its results.
import './social.css';
import { oldNote } from '../../controls/old-note.ts';
import { whenDifferent } from '../../shared/when-different.ts';
import { asRecord, asText, fill, h, partOf, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { filterBar } from './filters.ts';
import { openHub, type HubView, type Place, type ViewName } from './hub.ts';
import { reviewView } from './review/review.ts';
import { sheets } from './sheets.ts';
import { topBar } from './top-bar.ts';
import { views } from './views.ts';
import { named, t } from './words.ts';

export { words } from './words.ts';

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const wanted = placeIn(ctx.argument);
  let place: Place = wanted.place;
  let shown: { key: string; view: HubView; leave(): void } | undefined;

  const hub = openHub(ctx, {
    go(next) {
      const left = place.item;
      place = next;
      root.scrollTo(0, 0);
      paint();
      if (next.tab) shown?.view.openTab?.(next.tab);
      if (root.contains(document.activeElement)) return;
      if (left) shown?.view.reach?.(left);
      // the focused control has gone: the focus goes to the card of the item that was left, or to the view
      const card = left && body.querySelector<HTMLElement>(`[data-id="${CSS.escape(left)}"]`);
      (card || body).focus();
    },
    openSheet: (name, argument) => sheets[name](hub, argument),
    over: root,
  });
  const top = topBar(hub);
  const filters = filterBar(hub);
  const trouble = h('.hub-trouble');
  const whenTroubled = whenDifferent();
  const body = h('.hub-body', { tabIndex: -1 });
  root.append(h('.hub', { role: 'region', ariaLabel: t('title') }, top.node, filters.node, trouble, body));

  const viewName = () => place.view ?? 'board';

  /** A key that changes exactly when another view must be built. */
  function keyOf(): string {
    if (hub.state.list === 'denied') return 'denied';
    if (place.item) return `item ${place.item}`;
    const { narrowedBy, takesChanges } = views[viewName()];
    const { businesses, platform, words } = hub.filter;
    const facts = { businesses, platform, words, rating: '' };
    return JSON.stringify([viewName(), takesChanges ? [] : narrowedBy.map((name) => facts[name])]);
  }

  function open(part: ScreenContext): HubView {
    if (hub.state.list === 'denied') return { node: h('p.empty', { role: 'alert' }, t('denied')) };
    if (place.item) return reviewView(part, hub, place.item, place.tab);
    return views[viewName()].open(part, hub);
  }

  function paint() {
    const key = keyOf();
    const isView = !place.item && key !== 'denied';
    top.show(isView ? viewName() : undefined);
    filters.show(isView ? views[viewName()].narrowedBy : []);
    const { list, trouble: failure } = hub.state;
    const showsList = isView && viewName() === 'board'; // the other views load their own data, and show why that failed
    const why = showsList && list === 'ready' && failure;
    whenTroubled(why, () => fill(trouble, why && oldNote(why, hub.loadItems)));
    if (shown?.key === key) return shown.view.update?.();
    shown?.leave();
    const part = partOf(ctx);
    shown = { key, view: open(part.ctx), leave: part.leave };
    fill(body, shown.view.node);
  }

  hub.onChange(paint);
  paint();
  if (place.tab) shown?.view.openTab?.(place.tab);
  if (wanted.post) hub.openSheet('post', wanted.post);
  void hub.start();
  ctx.whenOutdated(() => hub.postsChanged());

  return {
    refresh: () => Promise.all([hub.start(), shown?.view.refresh?.()]),
    placeOf() {
      const item = hub.state.items.find(({ id }) => id === place.item);
      return `${t('title')}: ${item?.title ?? named('views', viewName(), '')}`;
    },
  };
}

/** Reads a place in the platform's links: "?view=inbox&tab=auto". Without a place, the board opens. */
function placeIn(argument: unknown): { place: Place; post: string } {
  const { item, view, tab, slot } = asRecord(argument);
  const known = (Object.keys(views) as ViewName[]).find((name) => name === view);
  return {
    place: { item: asText(item) || undefined, view: known, tab: asText(tab) || undefined },
    post: asText(slot),
  };
}
