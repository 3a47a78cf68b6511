import '../../../controls/panel-card.css';
import './my-apps.css';
import type { AppRecord } from '../../../../shared/records/panel.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { choiceButtons } from '../../../controls/choice-buttons.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { iconLabel } from '../../../controls/icon-label.ts';
import { panelRead } from '../../../controls/panel-read.ts';
import { panelSearch } from '../../../controls/panel-search.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { appInfo } from '../../../shared/app-info.ts';
import { button } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { grownList } from '../../../shared/long-list.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { replaceRows } from '../../../shared/replace-rows.ts';
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { lookupLanguage } from '../../../words/lookup.ts';
import { destinations, openPanel, refreshWith, untilPanelLeaves } from '../../ground/layout/index.ts';
import { state } from '../../ground/window-state.ts';
import { appCard, openPage, type AppCard, type CardAction } from './app-card.ts';
import { readApps } from './app-catalogue.ts';
import { appPictures } from './app-pictures.ts';
import { selectApps } from './app-rules.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const MODE_KEY = 'qve2_my_apps_view';

const filterWords = {
  all: 'myApps.filterAll',
  published: 'publish.published',
  unpublished: 'publish.notPublished',
  owned: 'myApps.filterOwned',
} as const;
const modeWords = { grid: 'myApps.viewGrid', list: 'myApps.viewList' } as const;

type Filter = keyof typeof filterWords;
type Mode = keyof typeof modeWords;
const FILTERS = Object.keys(filterWords) as Filter[];

/** The panel's settings, kept until the window closes. The choice of grid or list is stored for the next window too. */
const appsPreferences = {
  search: '',
  filter: 'all' as Filter,
  sort: 'recent',
  mode: (storedChoice(MODE_KEY) === 'list' ? 'list' : 'grid') as Mode,
};

const createApp = () => destinations.go('btn-build-system');

export function openApps() {
  const body = openPanel('apps_title');
  const pictures = appPictures();
  const failure = h('p.apps-failure', { role: 'alert' });
  const list = h('ul.app-cards');
  const count = h('p', { role: 'status' });
  const noApps = noAppsNote();
  const tools = appTools(() => paint({ anew: true }));
  let apps: AppRecord[] = [];
  let appDomain = '';
  /** All cards made so far, including those hidden by a search, so that no picture is loaded twice. */
  const cards = new Map<string, AppCard>();
  const rows = grownList<AppRecord>(list, (some) =>
    replaceRows(
      list,
      some.map((app) => cardOf(app).node),
      'card',
    ),
  );

  const act: CardAction = (control, work, fallback) =>
    whileBusy(control, async () => {
      fill(failure);
      await work().catch((why: unknown) => sayFailed(failure, why, () => friendlyError(why, fallback)));
    });

  function cardOf(app: AppRecord) {
    const known = cards.get(app.id);
    if (known && JSON.stringify(known.app) === JSON.stringify(app)) return known;
    const card = appCard(app, { appDomain, act, watchPicture: pictures.watch });
    cards.set(app.id, card);
    return card;
  }

  function paint({ anew = false } = {}) {
    const shown = selectApps(apps, { ...appsPreferences, userId: state.user?.id, lang: lookupLanguage() });
    for (const card of cards.values()) card.forgetCopied();
    list.dataset.mode = appsPreferences.mode;
    rows.show(shown, { anew });
    count.textContent = t('myApps.resultCount', { count: shown.length, total: apps.length });
    noApps.hidden = apps.length > 0;
    tools.show(apps, shown);
  }

  const manage = button('ghost apps-manage', undefined, () => act(manage, () => openPage('/my-apps')));
  manage.append(iconLabel('external', () => t('myApps.subtitle')));
  const reading = panelRead({
    name: 'apps_title',
    content: [
      tools.bar,
      h('.apps-results', count, tools.view),
      list,
      noApps,
      tools.nothingFound,
      manage,
      failure,
    ],
    load: () => Promise.all([readApps(), appInfo()]),
    paint([latest, { app_domain }]) {
      if (app_domain !== appDomain) cards.clear();
      [apps, appDomain] = [latest, app_domain];
      paint();
    },
  });

  const lead = h(
    '.panel-lead',
    h('p', () => t('myApps.workspaceIntro')),
    button('primary', () => t('myApps.createNew'), createApp),
  );
  body.append(h('.my-apps', lead, reading.node));
  const repaint = () => paint();
  window.addEventListener('desktop-language-change', repaint);
  untilPanelLeaves(pictures.stop, () => window.removeEventListener('desktop-language-change', repaint));
  refreshWith(reading.read);
  return reading.read();
}

/** The panel's controls: filters and search in `bar`, sort order and view in `view`. */
function appTools(paint: () => void) {
  function choose(change: Partial<typeof appsPreferences>) {
    Object.assign(appsPreferences, change);
    if (change.mode) storeChoice(MODE_KEY, change.mode);
    paint();
  }

  const counts = new Map(FILTERS.map((filter) => [filter, h('span.apps-filter-count')]));
  const filters = choiceButtons({ class: 'segmented', name: () => t('apps_filter') }, FILTERS, (filter) =>
    h(
      'button',
      { type: 'button', onclick: () => choose({ filter }) },
      () => t(filterWords[filter]),
      counts.get(filter),
    ),
  );
  const search = panelSearch({
    name: () => t('myApps.search'),
    value: appsPreferences.search,
    hint: () => t('myApps.searchHint'),
    onType: (text) => choose({ search: text }),
    clearFilters: () => (appsPreferences.filter = 'all'),
  });
  const sort = h(
    'select',
    { ariaLabel: () => t('myApps.sortBy'), value: appsPreferences.sort },
    localize(h('option', { value: 'recent' }), () => t('myApps.sortRecent')),
    localize(h('option', { value: 'name' }), () => t('myApps.sortName')),
  );
  sort.onchange = () => choose({ sort: sort.value });
  const modes = choiceButtons({ class: 'segmented', name: () => t('apps_view') }, ['grid', 'list'], (mode) =>
    iconButton(
      mode,
      () => t(modeWords[mode]),
      () => choose({ mode }),
    ),
  );

  return {
    bar: h('.panel-tools', filters.node, search.node),
    view: [sort, modes.node],
    nothingFound: search.nothingFound,
    show(apps: AppRecord[], shown: AppRecord[]) {
      for (const [filter, node] of counts)
        node.textContent = String(selectApps(apps, { filter, userId: state.user?.id }).length);
      filters.mark(appsPreferences.filter);
      modes.mark(appsPreferences.mode);
      search.nothingFound.hidden = shown.length > 0 || !apps.length;
    },
  };
}

function noAppsNote() {
  return h(
    '.empty.nothing-found',
    h('h3', () => t('myApps.noApps')),
    h('p', () => t('myApps.workspaceIntro')),
    button('', () => t('myApps.createFirst'), createApp),
  );
}
