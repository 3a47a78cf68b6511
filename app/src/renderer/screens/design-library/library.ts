// All styles that a new app can begin with. Shows the styles shipped with this program, then the platform's latest.
import { oldNote } from '../../controls/old-note.ts';
import { replaceRows } from '../../shared/replace-rows.ts';
import { whenIdle } from '../../shared/when-idle.ts';
import { searchable } from '../../words/searchable.ts';
import { fill, h, listIn, searchInput } from '../host/index.ts';
import { errorText, tabs, type MakingContext } from '../kits/making/index.ts';
import catalog from './catalog.json';
import { styleCard } from './style-card.ts';
import { categoriesOf, matches, mergedStyles, type DesignStyle } from './styles.ts';
import { categoryHint, categoryName, t } from './words.ts';

const LIST_KEY = 'design:list';
const ALL = 'all';
/** How many cards are drawn first: more than fit in a window. All other cards are added after the first paint. */
const FIRST_CARDS = 12;

export function buildLibrary(root: HTMLElement, ctx: MakingContext) {
  let styles = ctx.kept<DesignStyle[]>(LIST_KEY) ?? mergedStyles(catalog);
  /** The cards by the JSON of their styles, so that unchanged styles keep their cards. */
  let cards = new Map<string, HTMLElement>();
  let mostCards = FIRST_CARDS;
  let category = ALL;
  let query = '';

  const search = searchInput(t('w:designLibrary.searchPlaceholder'));
  search.oninput = () => {
    query = searchable(search.value).trim();
    narrow();
  };
  const tabRow = h('div');
  const title = h('h2');
  const hint = h('p.muted');
  const count = h('p.ns-faint', { role: 'status' });
  const refreshing = h('span.spinner', { role: 'img', ariaLabel: t('w:designLibrary.refreshing') });
  const trouble = h('div');
  const grid = h('ul.ns-cards');
  fill(
    root,
    h(
      '.ns-page.wide.design',
      h(
        'header',
        h('p.ns-faint', t('w:designLibrary.kicker')),
        h('h2', t('w:designLibrary.heroTitle')),
        h('p.muted', t('w:designLibrary.heroBody')),
      ),
      search,
      tabRow,
      h('.ns-row', h('.ns-grow', title, hint), refreshing, count),
      trouble,
      grid,
    ),
  );

  function paintTabs() {
    const known = categoriesOf(styles);
    if (!known.some(([key]) => key === category)) category = ALL;
    const hadFocus = tabRow.contains(document.activeElement);
    const items = [[ALL, styles.length] as const, ...known].map(([key, badge]) => ({
      key,
      label: categoryName(key),
      badge,
    }));
    const bar = tabs(items, choose, category);
    fill(tabRow, bar.node);
    if (hadFocus) bar.node.querySelector<HTMLElement>('[aria-selected=true]')?.focus();
  }

  function choose(key: string) {
    category = key;
    narrow();
  }

  function show(next: DesignStyle[]) {
    styles = next;
    paintCards();
    paintTabs();
    narrow();
  }

  function paintCards() {
    const before = cards;
    cards = new Map(
      styles.slice(0, mostCards).map((style) => {
        const record = JSON.stringify(style);
        return [record, before.get(record) ?? styleCard(style, () => start(style.id))];
      }),
    );
    replaceRows(grid, [...cards.values()], 'style');
  }

  function narrow() {
    let found = 0;
    // takes the cards from the page, not from `cards`: the page may have kept an older card that looks the same
    const nodes = [...grid.children] as HTMLElement[];
    for (const [at, style] of styles.entries()) {
      const isFound = (category === ALL || style.category === category) && matches(style, query);
      if (isFound) found++;
      if (nodes[at] && nodes[at].hidden === isFound) nodes[at].hidden = !isFound;
    }
    fill(title, categoryName(category));
    fill(hint, categoryHint(category));
    fill(count, t('w:designLibrary.available', { count: found }));
    ctx.setPlace(categoryName(category));
  }

  function start(id: string) {
    const { palette, ...style } = styles.find((one) => one.id === id)!;
    return ctx.handoff('studio', { newApp: true, design: { ...style, defaultPalette: palette } });
  }

  async function load() {
    refreshing.hidden = false;
    try {
      const live = await ctx.fresh(LIST_KEY, async () =>
        mergedStyles(catalog, listIn(await ctx.get('/api/templates/'), 'templates')),
      );
      if (!ctx.alive) return;
      fill(trouble);
      show(live);
    } catch (failure) {
      if (ctx.alive) fill(trouble, oldNote(errorText(failure, t('cr_ds_live_failed')), load));
    }
    refreshing.hidden = true;
  }

  show(styles);
  whenIdle(() => {
    if (!ctx.alive) return;
    mostCards = Infinity;
    paintCards();
    narrow();
  });
  void load();
}
