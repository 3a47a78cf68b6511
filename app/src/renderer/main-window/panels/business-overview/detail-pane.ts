// All that the overview knows about the selected agent, with buttons that lead to its chat and the team.
import { iconButton } from '../../../controls/icon-button.ts';
import { button } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { roleLabel } from '../../../words/role-label.ts';
import type { OverviewModel, OverviewNode } from './overview-model.ts';
import { lineList, shownName, stateMark, timeText, workLine } from './overview-parts.ts';
import { t } from './words.ts';

export interface WaysOn {
  onOpenAgent(agentId: string): unknown;
  onManageTeam?(): unknown;
}

export function detailPane(select: (id: string) => void, close: () => void, ways: WaysOn) {
  const { onOpenAgent, onManageTeam } = ways;
  let shown: OverviewNode | undefined;
  const title = h('h2', { tabIndex: -1, dir: 'auto' });
  const about = h('.detail-about');
  const untitled = () => t('overview_work');
  const work = lineList(select, { untitled, empty: () => t('overview_noWork') });
  const handoffs = lineList(select, { untitled, empty: () => t('overview_noHandoffs') });
  const node = h(
    'aside.overview-detail',
    { hidden: true },
    h(
      'header',
      title,
      iconButton('close', () => t('overview_close'), close),
    ),
    about,
    h(
      '.detail-ways',
      button(
        'primary',
        () => t('overview_openChat'),
        () => shown && onOpenAgent(shown.ownerId ?? shown.id),
      ),
      onManageTeam && button('', () => t('overview_manageTeam'), onManageTeam),
    ),
    h('h3', () => t('overview_work')),
    work.node,
    h('h3', () => t('overview_handoff')),
    handoffs.node,
  );
  node.ariaLabelledByElements = [title];
  const draw = whenDifferent();

  function show(model: OverviewModel, agent: OverviewNode) {
    if (agent.id !== shown?.id) node.scrollTop = 0;
    shown = agent;
    const { id, name, role, temporary, state, next, lastAt, lastError } = agent;
    const nameOf = (nodeId = '') => model.byId.get(nodeId)?.name;
    const manager = nameOf(model.parents.get(id));
    const issues = model.issues.filter(({ agentId }) => agentId === id);

    draw([id, name, role, state, next, lastAt, lastError, manager, issues], () => {
      fill(title, () => shownName(name));
      fill(
        about,
        h(
          'p.muted',
          { dir: 'auto' },
          () => roleLabel(role) || t(temporary ? 'overview_temporary' : 'overview_details'),
        ),
        stateMark(state),
        h(
          'dl',
          fact('reports_to', manager),
          fact('overview_nextRun', next && (() => timeText(next))),
          fact('overview_lastEvent', lastAt && (() => timeText(lastAt))),
          fact('overview_lastError', lastError),
        ),
        issues.map(({ kind }) => h('p.overview-warning', () => t(`overview_${kind}`))),
      );
    });
    work.show(agent.work.map((row) => workLine(model, row)));
    handoffs.show(
      model.handoffs
        .filter(({ from, to }) => from === id || to === id)
        .map(({ from, to, ...handoff }) => ({
          ...handoff,
          leadsTo: from === id ? to : from,
          names: [nameOf(from), nameOf(to)],
        })),
    );
  }

  function reveal() {
    title.focus({ preventScroll: true });
    // scrolls to the details if needed: in a narrow panel they are below the map, and the click would seem to fail
    const { top } = title.getBoundingClientRect();
    if (top < 0 || top > innerHeight - 120) node.scrollIntoView({ block: 'nearest' });
  }
  return { node, show, reveal };
}

const fact = (name: Parameters<typeof t>[0], value?: string | (() => string)) =>
  value ? [h('dt', () => t(name)), h('dd', typeof value === 'string' ? h('bdi', value) : value)] : null;
