// The hub's views as tabs, the search, and the way to a new idea.
import { panelSearch } from '../../controls/panel-search.ts';
import { tabBar } from '../../controls/tabs.ts';
import { iconEl } from '../../look/icons.ts';
import { h } from '../host/index.ts';
import type { Hub, ViewName } from './hub.ts';
import { views } from './views.ts';
import { named, t } from './words.ts';

const SEARCH_AFTER_MS = 250;

export function topBar(hub: Hub) {
  let isShowing = false;
  let stopWaiting = () => {};
  const tabs = tabBar(
    (Object.keys(views) as ViewName[]).map((id) => ({ id, label: named('views', id) })),
    ({ id }) => isShowing || hub.go({ view: id }),
  );

  const search = panelSearch({
    name: () => t('search'),
    value: '',
    onType(text) {
      stopWaiting();
      const words = text.trim();
      stopWaiting = hub.ctx.later(SEARCH_AFTER_MS, () => words !== hub.filter.words && hub.narrow({ words }));
    },
    clearFilters: () => {},
  });

  const idea = h(
    'button.primary',
    { type: 'button', onclick: () => hub.openSheet('idea', undefined) },
    iconEl('plus', 16),
    t('newIdea'),
  );
  const node = h('.hub-top', tabs.node, h('.hub-tools', search.node, idea));

  return {
    node,
    /** Nothing while a review is open, which has a bar of its own. */
    show(view: ViewName | undefined) {
      node.hidden = !view;
      if (!view) return;
      search.node.hidden = !views[view].narrowedBy.includes('words');
      if (tabs.current() === view) return;
      isShowing = true;
      tabs.select(view);
      isShowing = false;
    },
    clearSearch: () => void (search.input.value = ''),
  };
}
