// The tabs of the social hub, the search, and the buttons for new content and for settings.
import { iconButton } from '../../controls/icon-button.ts';
import { panelSearch } from '../../controls/panel-search.ts';
import { tabBar } from '../../controls/tabs.ts';
import { iconEl } from '../../look/icons.ts';
import { button } from '../../shared/element.ts';
import { h } from '../host/index.ts';
import { icon } from '../kits/social/index.ts';
import type { Hub, ViewName } from './hub.ts';
import { views } from './views.ts';
import { named, t } from './words.ts';

const SEARCH_AFTER_MS = 250;

export function topBar(hub: Hub) {
  let isShowing = false;
  let stopWaiting = () => {};
  const tabs = tabBar(
    (Object.keys(views) as ViewName[])
      .filter((id) => !views[id].under)
      .map((id) => ({ id, label: named('views', id) })),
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

  const only = (glyph: string, name: string, open: () => unknown) => iconButton(glyph, () => name, open, 18);
  const withIcon = (className: string, glyph: HTMLElement, name: string, open: () => unknown) => {
    const made = button(className, undefined, open);
    made.append(glyph, name);
    return made;
  };
  const node = h(
    '.hub-top',
    tabs.node,
    h(
      '.hub-tools',
      search.node,
      only('team', t('header.accounts'), () => hub.openSheet('accounts', undefined)),
      only('gear', t('settings'), () => hub.openSheet('settings', undefined)),
      withIcon('', icon('calendar'), t('series.title'), () => hub.openSheet('series', undefined)),
      withIcon('', icon('lightbulb'), t('newIdea'), () => hub.openSheet('idea', undefined)),
      withIcon('primary', iconEl('plus', 16), t('newPost'), () => hub.openSheet('schedule', {})),
    ),
  );

  return {
    node,
    /** Without a view the bar is hidden: an open review has a bar of its own. */
    show(view: ViewName | undefined) {
      node.hidden = !view;
      if (!view) return;
      search.node.hidden = !views[view].narrowedBy.includes('words');
      const tab = views[view].under ?? view;
      if (tabs.current() === tab) return;
      isShowing = true;
      tabs.select(tab);
      isShowing = false;
    },
  };
}
