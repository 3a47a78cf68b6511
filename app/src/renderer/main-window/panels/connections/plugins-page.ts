import './connections.css';
import { choiceButtons } from '../../../controls/choice-buttons.ts';
import { panelRead } from '../../../controls/panel-read.ts';
import { panelSearch } from '../../../controls/panel-search.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { nearEnd } from '../../../shared/long-list.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { pluginsCatalog, type CatalogEntry, type Category } from '../../../shared/plugins-catalog.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { searchable } from '../../../words/searchable.ts';
import { destinations, openPanel, refreshWith, untilPanelLeaves } from '../../ground/layout/index.ts';
import { categoryName, entryName, pluginCard, showCard } from './plugin-card.ts';
import { pluginDialog } from './plugin-dialog.ts';
import { onConnected } from './sign-ins.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const tabHolds = {
  all: () => true,
  connected: ({ instances }: CatalogEntry) => instances.length > 0,
  builtin: ({ builtin }: CatalogEntry) => Boolean(builtin),
};

type Tab = keyof typeof tabHolds;
const TABS = Object.keys(tabHolds) as Tab[];

/** How many cards are shown at first, about as many as fit. Scrolling near the end adds more. */
const CARDS_AT_ONCE = 24;

const unfiltered = { tab: 'all' as Tab, category: 'all' as Category | 'all', query: '' };
/** The filters and search, kept so that the page reopens as it was left. */
const pluginPreferences = { ...unfiltered };

export function openPlugins() {
  const ours = qv2OfOpenBusiness();
  const body = openPanel('plugins_title', { view: 'connections_title' });
  const left = new AbortController();
  const partial = h('p.plugins-partial', { role: 'status', hidden: true }, () => t('connections_partial'));
  const catalogue = catalogueView(showDetails);
  let details: ReturnType<typeof pluginDialog> | undefined;

  const reading = panelRead({
    name: 'plugins_title',
    content: [partial, catalogue.nodes],
    load: () =>
      ours.listConnectors().catch((failure: unknown) => {
        details?.markOld();
        throw failure;
      }),
    paint({ connectors, incomplete }) {
      const entries = pluginsCatalog.entries(connectors);
      partial.hidden = !incomplete;
      catalogue.show(entries);
      details?.follow(entries, incomplete);
    },
  });

  async function showDetails(entry: CatalogEntry) {
    const own = (details = pluginDialog(entry, reading.read, left.signal));
    await own.closed;
    if (details === own) details = undefined;
    // focuses the list of plugins if the card that had the focus has left the tab, because its last account was removed
    if (!left.signal.aborted && document.activeElement === document.body) catalogue.focus();
  }

  const more = destinations.wayTo('btn-page-channels');
  const lead = h(
    '.panel-lead',
    h('p', () => t('plugins_intro')),
    more && button('', () => t('connections_more'), more),
  );
  body.append(h('.plugins', lead, reading.node));
  window.addEventListener('desktop-language-change', catalogue.narrow, { signal: left.signal });
  untilPanelLeaves(() => left.abort(), onConnected(reading.read));
  refreshWith(reading.read);
  return reading.read();
}

/** The catalogue with a card for each entry. Filters and search only hide cards, so that typing never builds a card. */
function catalogueView(showDetails: (entry: CatalogEntry) => unknown) {
  let entries: CatalogEntry[] = [];
  const grid = h('ul.plugin-grid');
  const cards = rowsById<CatalogEntry>(grid, (entry) => pluginCard(entry, showDetails));
  const count = h('p.plugins-count', { role: 'status', dir: 'ltr' });
  const end = h('div');
  let room = CARDS_AT_ONCE;
  const growing = nearEnd(() => {
    room += CARDS_AT_ONCE;
    narrow();
  });

  function choose(change: Partial<typeof pluginPreferences>) {
    Object.assign(pluginPreferences, change);
    room = CARDS_AT_ONCE;
    narrow();
  }

  const tabs = choiceButtons({ class: 'segmented', name: () => t('plugins_title') }, TABS, (tab) =>
    button('', '', () => choose({ tab, category: 'all' })),
  );
  const categories = choiceButtons(
    { class: 'plugin-categories', name: () => t('plugins_categories') },
    ['all', ...pluginsCatalog.categories],
    (category) =>
      button(
        'ghost',
        () => t(`plugins_${category}`),
        () => choose({ category }),
      ),
  );
  const search = panelSearch({
    name: () => t('search_services'),
    value: pluginPreferences.query,
    onType: (query) => choose({ query }),
    clearFilters: () => Object.assign(pluginPreferences, unfiltered),
  });

  function narrow() {
    const chosen = entries.filter(isChosen());
    const shown = new Set(chosen.slice(0, room));
    for (const [at, card] of [...grid.children].entries()) showCard(card, shown.has(entries[at]!));
    growing.watch(chosen.length > room && end);
    tabs.mark(pluginPreferences.tab);
    categories.mark(pluginPreferences.category);
    count.textContent = `${chosen.length} / ${entries.length}`;
    search.nothingFound.hidden = chosen.length > 0;
  }

  function show(latest: CatalogEntry[]) {
    entries = latest.toSorted((a, b) => Number(tabHolds.connected(b)) - Number(tabHolds.connected(a)));
    cards.show(entries);
    for (const [at, tab] of TABS.entries()) {
      const label = () => `${t(`plugins_${tab}`)} · ${entries.filter(tabHolds[tab]).length}`;
      localize(tabs.node.children[at] as HTMLElement, label);
    }
    narrow();
  }

  return {
    nodes: [
      h('.panel-tools', tabs.node, search.node),
      categories.node,
      count,
      grid,
      end,
      search.nothingFound,
    ],
    show,
    narrow,
    focus: () => search.input.focus({ preventScroll: true }),
  };
}

function isChosen() {
  const { tab, category, query } = pluginPreferences;
  const wanted = searchable(query).trim();
  const textOf = (entry: CatalogEntry) =>
    [entryName(entry), entry.provider, entry.description, categoryName(entry)].join(' ');
  return (entry: CatalogEntry) =>
    tabHolds[tab](entry) &&
    (category === 'all' || category === pluginsCatalog.category(entry)) &&
    (!wanted || searchable(textOf(entry)).includes(wanted));
}
