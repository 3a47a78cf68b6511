// The overview: four metrics, search and filter, the team as map, work or activity, and the details of one agent. The
// overview is built once; new data changes only what differs, so zoom, scroll position and focus stay.
import { tabBar } from '../../../controls/tabs.ts';
import { button } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { formatNumber, joined } from '../../../words/figures.ts';
import { roleLabel } from '../../../words/role-label.ts';
import { searchable } from '../../../words/searchable.ts';
import { detailPane, type WaysOn } from './detail-pane.ts';
import { liveReading, type Source } from './live-reading.ts';
import type { OverviewModel, OverviewNode } from './overview-model.ts';
import { lineList, show, stateLine, timeText, workLine } from './overview-parts.ts';
import { teamMap } from './team-map.ts';
import { t } from './words.ts';

const TABS = ['map', 'work', 'activity'] as const;
const FILTERS = [
  'all',
  'working',
  'issues',
  'waiting',
  'error',
  'queued',
  'ongoing',
  'paused',
  'idle',
  'unknown',
] as const;

type Filter = (typeof FILTERS)[number];

export function createBusinessOverview(parent: HTMLElement, options: Source & WaysOn) {
  let selected = '';
  const live = liveReading(options, paint, paintFreshness);
  const { known } = live;

  const freshness = h('p.overview-freshness', { role: 'status' });
  const refresh = button('ghost', () => t('refresh'), live.refresh);
  const metrics = metricCards((wanted) => {
    filter.value = wanted;
    tabs.select(wanted === 'all' ? 'map' : 'work');
  });
  const tabs = tabBar(
    TABS.map((id) => ({ id, label: () => t(`overview_${id}`) })),
    paintForOwner,
  );
  const searchName = () => t('agent_search');
  const search = h('input', {
    type: 'search',
    placeholder: searchName,
    ariaLabel: searchName,
    oninput: paintForOwner,
  });
  const filter = h(
    'select',
    { ariaLabel: () => t('overview_all'), onchange: paintForOwner },
    FILTERS.map((value) => localize(h('option', { value }), () => t(`overview_${value}`))),
  );
  const notices = h('.overview-notices');
  const instead = h('p.empty');
  const map = teamMap(select);
  const work = lineList(select, { untitled: () => t('overview_work'), empty: () => t('overview_noWork') });
  const activity = lineList(select, {
    untitled: () => t('overview_activity'),
    empty: () => t('overview_noEvents'),
  });
  for (const { node } of [work, activity]) node.prepend(h('p.panel-hint', () => t('list_recent_only')));
  const areas = { map: map.node, work: work.node, activity: activity.node };
  const main = h('.overview-main', { role: 'tabpanel', tabIndex: -1 }, instead, Object.values(areas));
  const detail = detailPane(select, closeDetail, options);

  const root = h(
    '.business-overview',
    h(
      '.overview-head',
      h('p.muted', () => t('overview_subtitle')),
      freshness,
      refresh,
    ),
    metrics.node,
    h('.overview-toolbar', tabs.node, search, filter),
    notices,
    h('.overview-content', main, detail.node),
    h('p.panel-hint', () => `${t('list_recent_only')} ${t('overview_onlyEvidence')}`),
  );
  const [drawFreshness, drawBusy, drawNotices, drawInstead] = [
    whenDifferent(),
    whenDifferent(),
    whenDifferent(),
    whenDifferent(),
  ];

  function paintFreshness() {
    const key = live.freshness();
    const words = () => joined(t(`overview_${key}`), known.lastSuccess > 0 && timeText(known.lastSuccess));
    drawFreshness([key, words()], () => {
      root.dataset.freshness = freshness.dataset.freshness = key;
      localize(freshness, words);
    });
    // uses `aria-disabled`, because `disabled` would drop the focus at every poll
    drawBusy(known.busy, () => (refresh.ariaDisabled = String(known.busy)));
  }

  function matches({ name, role, state }: OverviewNode) {
    const query = searchable(search.value).trim();
    const isFound = [role, roleLabel(role)].some((words) => searchable(`${name} ${words}`).includes(query));
    const states = filter.value === 'issues' ? ['waiting', 'error'] : [filter.value];
    return isFound && (filter.value === 'all' || states.includes(state));
  }

  function paint() {
    const { model } = known;
    const hadFocus = root.contains(document.activeElement);
    paintFreshness();
    metrics.show(model?.counts);
    const [isPartial, issues] = [model?.coverage === 'partial', model?.issues.length ?? 0];
    drawNotices([isPartial, issues], () =>
      fill(
        notices,
        isPartial && h('p.overview-warning', () => t('overview_partial')),
        issues > 0 && h('p.overview-warning', () => joined(t('overview_needsReview'), formatNumber(issues))),
      ),
    );

    const matching = model?.nodes.filter(matches) ?? [];
    const why = !model ? (known.failed ? 'offline' : 'loading') : model.nodes.length ? 'noMatches' : 'empty';
    drawInstead(why, () => localize(instead, () => t(`overview_${why}`)));
    show(instead, !matching.length);
    for (const tab of TABS) show(areas[tab], matching.length > 0 && tab === tabs.current());

    const agent = model?.byId.get(selected);
    if (!agent) selected = '';
    show(detail.node, Boolean(agent));
    if (model && agent) detail.show(model, agent);
    if (model && matching.length) paintTab(model, matching);
    // moves the focus to the panel if the focused element was removed together with its agent
    const focused = document.activeElement;
    if (hadFocus && !(root.contains(focused) && focused?.checkVisibility()))
      main.focus({ preventScroll: true });
  }

  function paintTab(model: OverviewModel, matching: OverviewNode[]) {
    const ids = new Set(matching.map(({ id }) => id));
    if (tabs.current() === 'map') return map.show(model, ids, selected);
    if (tabs.current() === 'work') {
      const rows = matching.flatMap((node) => node.work).map((row) => workLine(model, row));
      const without = matching.filter((node) => !node.temporary && !node.work.length);
      return work.show([...rows, ...without.map(stateLine)], !rows.length);
    }
    activity.show(
      model.events
        .filter(({ agentId }) => ids.has(agentId))
        .map(({ id, agentId, summary, at }) => ({
          id,
          leadsTo: agentId,
          title: summary,
          names: [model.byId.get(agentId)?.name],
          at,
        })),
    );
  }

  /** Redraws after a choice of the owner. Only such a choice adjusts the map's zoom; new data doesn't. */
  function paintForOwner() {
    paint();
    map.refit();
    map.revealMatch();
  }

  function select(id: string) {
    selected = id;
    paint();
    map.reveal(id);
    detail.reveal();
  }

  function closeDetail() {
    const card = map.cardOf(selected);
    selected = '';
    paint();
    card?.focus();
  }

  parent.append(root);
  tabs.select('map');
  void live.refresh();
  return {
    refresh: live.refresh,
    destroy() {
      live.destroy();
      map.destroy();
      root.remove();
    },
  };
}

function metricCards(choose: (filter: Filter) => void) {
  const node = h('.overview-metrics');
  function card(name: 'team' | 'working' | 'issues' | 'completed', filter?: Filter) {
    const value = h('strong');
    const box = filter ? button('overview-metric', undefined, () => choose(filter)) : h('.overview-metric');
    node.append(fill(box, () => t(`overview_${name}`), value));
    const draw = whenDifferent();
    return (count?: number | null) =>
      draw(count, () => localize(value, () => (typeof count === 'number' ? formatNumber(count) : '—')));
  }
  const [team, working, issues] = [card('team', 'all'), card('working', 'working'), card('issues', 'issues')];
  const completed = card('completed');
  return {
    node,
    show(counts?: OverviewModel['counts']) {
      team(counts?.agents);
      working(counts?.working);
      issues(counts && counts.waiting + counts.error);
      completed(counts?.completed);
    },
  };
}
