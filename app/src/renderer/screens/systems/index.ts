// All systems (apps) of the account: their state, their visitors, and who else may use them.
import './systems.css';
import { route } from '../../../shared/platform-path.ts';
import { tabBar } from '../../controls/tabs.ts';
import { button } from '../../shared/element.ts';
import { grownList } from '../../shared/long-list.ts';
import { replaceRows } from '../../shared/replace-rows.ts';
import { formatNumber, joined } from '../../words/figures.ts';
import {
  emptyNote,
  fill,
  h,
  loadedView,
  openAddress,
  readFailure,
  searchInput,
  type MountedScreen,
  type ScreenContext,
} from '../host/index.ts';
import { figureTile } from '../kits/account/index.ts';
import {
  DEFAULT_FILTERS,
  isNarrowed,
  matches,
  nameOf,
  readDashboard,
  sorted,
  SORTS,
  TAB_STATES,
  type Dashboard,
  type DashboardSystem,
  type Sort,
  type SortKey,
  type TabState,
} from './dashboard.ts';
import { filterPanel } from './filter-panel.ts';
import { openShareDialog } from './share-dialog.ts';
import type { Collaborator } from './sharing.ts';
import { systemRow } from './system-row.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const TAB_WORDS = {
  all: 'systemsDashboard.all',
  published: 'systemsDashboard.publishedMany',
  draft: 'systemsDashboard.draft',
} as const;

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const narrowing = { search: '', filters: { ...DEFAULT_FILTERS } };
  const sort: Sort = { key: '', isDescending: false };
  let dashboard: Dashboard | undefined;
  let state: TabState = 'all';
  /** The id of the system that the owner acted on last, whose row is highlighted. */
  let focus = '';
  let isSharing = false;
  /** The rows of unchanged systems are reused, so that a search only moves rows. */
  const rows = new Map<string, { system: DashboardSystem; row: HTMLElement }>();

  const counts = { all: h('span'), published: h('span'), draft: h('span') };
  const bar = tabBar(
    TAB_STATES.map((id) => ({ id, label: [t(TAB_WORDS[id]), ' ', counts[id]] })),
    ({ id }) => {
      state = id;
      narrow();
    },
  );
  const stats = h('.acc-figures');
  const search = searchInput(t('systemsDashboard.searchPlaceholder'), {
    oninput() {
      narrowing.search = search.value;
      narrow();
    },
  });
  const sortKey = h(
    'select',
    { ariaLabel: t('acc_systems_sort'), 'data-passing': '' },
    h('option', { value: '' }, t('acc_systems_sort')),
    Object.entries(SORTS).map(([value, word]) => h('option', { value }, t(word))),
  );
  sortKey.onchange = () => {
    Object.assign(sort, { key: sortKey.value as SortKey | '', isDescending: false });
    narrow();
  };
  const direction = button('', undefined, () => {
    sort.isDescending = !sort.isDescending;
    narrow();
  });
  const showing = h('span.ns-faint.system-showing', { role: 'status' });
  const filters = filterPanel(narrowing.filters, narrow, clearFilters);
  const list = h('ul.panel-rows');
  const none = h('div');
  const content = h('.ns-stack', stats, list, none);

  function clearFilters() {
    search.value = narrowing.search = '';
    Object.assign(narrowing.filters, DEFAULT_FILTERS);
    filters.build(dashboard?.systems ?? []);
    narrow();
  }

  const view = loadedView(ctx, {
    key: 'dashboard',
    load: loadDashboard,
    paint(answer) {
      dashboard = answer;
      filters.build(answer.systems);
      paint();
      return content;
    },
  });

  async function loadDashboard() {
    try {
      return readDashboard(await ctx.get('/api/apps/systems-dashboard'));
    } catch (failure) {
      const { status } = readFailure(failure);
      throw new Error(
        status ? t('systemsDashboard.errLoad', { status }) : t('systemsDashboard.errLoadFailed'),
      );
    }
  }

  /** A changed search, filter or order shows the list from its start. */
  function narrow() {
    paint({ anew: true });
  }

  function paint(how?: { anew: boolean }) {
    const systems = dashboard?.systems ?? [];
    for (const id of TAB_STATES)
      counts[id].textContent = dashboard
        ? formatNumber(systems.filter((system) => matches(system, id, narrowing)).length)
        : '';
    const narrowed = isNarrowed(narrowing);
    filters.allowClear(narrowed);
    direction.hidden = !sort.key;
    direction.textContent = sort.isDescending ? `▼ ${t('acc_systems_desc')}` : `▲ ${t('acc_systems_asc')}`;
    if (!dashboard) return;

    const shown = sorted(
      systems.filter((system) => matches(system, state, narrowing)),
      sort,
      ctx.lang,
    );
    const { summary } = dashboard;
    fill(
      stats,
      figureTile(formatNumber(summary.total_systems), t('systemsDashboard.totalSystems')),
      figureTile(formatNumber(summary.published_systems), t('systemsDashboard.publishedMany')),
      figureTile(formatNumber(summary.visitors_30d), t('systemsDashboard.visitors30')),
      figureTile(formatNumber(summary.online_now), t('systemsDashboard.onlineNow')),
    );
    showing.textContent = t('systemsDashboard.showing', {
      shown: formatNumber(shown.length),
      total: formatNumber(systems.length),
    });
    drawn.show(shown, how);
    if (shown.length) fill(none);
    else if (narrowed || state !== 'all') fill(none, h('p.empty', t('systemsDashboard.noMatch')));
    else fill(none, emptyNote(t('systemsDashboard.none'), t('systems_none_hint')));
  }

  const drawn = grownList<DashboardSystem>(list, (some) => replaceRows(list, some.map(rowOf), 'system'));

  function rowOf(system: DashboardSystem) {
    const known = rows.get(system.id);
    const row = known?.system === system ? known.row : systemRow(system, actionsOf(system));
    row.classList.toggle('active', system.id === focus);
    rows.set(system.id, { system, row });
    return row;
  }

  function actionsOf(system: DashboardSystem) {
    const acted = (work: () => unknown) => () => {
      focus = system.id;
      void work();
      paint();
    };
    return {
      open: acted(() => openAddress(system.published_url)),
      edit: acted(() => openAddress(route`/apps/${system.id}/editor`)),
      share: acted(() => {
        isSharing = true;
        const closed = openShareDialog(ctx, system, (people) => syncSharing(system.id, people));
        return closed.then(() => void (isSharing = false));
      }),
    };
  }

  /** Updates a system's row with the people that the share dialog has read. */
  function syncSharing(id: string, people: Collaborator[]) {
    if (!dashboard) return;
    const shared_with = people.filter(({ isActive }) => isActive).length;
    const shared_pending = people.length - shared_with;
    dashboard.systems = dashboard.systems.map((system) =>
      system.id === id ? { ...system, shared_with, shared_pending } : system,
    );
    paint();
  }

  function placeOf() {
    const system = dashboard?.systems.find(({ id }) => id === focus);
    if (!system) return t(TAB_WORDS[state]);
    return joined(nameOf(system), isSharing && t('share'), system.published_url);
  }

  bar.select('all');
  filters.build([]);
  root.append(
    h(
      '.ns-page.systems',
      h('div', bar.node),
      h('p.muted', t('systemsDashboard.subtitle')),
      h(
        '.ns-stack',
        h('.ns-row', h('.ns-grow', search), h('.system-sort', sortKey), direction, showing),
        filters.node,
      ),
      view.node,
    ),
  );
  return { refresh: view.reload, placeOf };
}
