// An agent in the chart. It can be dragged, moved by a menu, opened and archived, and agents can be added below it.
import { isUnderWay } from '../../../shared/under-way.ts';
import type { Agent } from '../../../../shared/records/basics.ts';
import { confirmDialog } from '../../../controls/dialogs.ts';
import { dragAs, takeDrops } from '../../../controls/dragging.ts';
import { openMenu } from '../../../controls/floating-menu.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { oneWrite } from '../../../controls/one-write.ts';
import { plainAgentName } from '../../../shared/agent-name.ts';
import { button } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { roleLabel } from '../../../words/role-label.ts';
import { agentFace, listAgent, openCreateAgent } from '../../chat/agents/index.ts';
import { selectAgent } from '../../chat/conversations/index.ts';
import { canDrop, placedAgents, type PlacedAgent } from './reporting-lines.ts';
import { t } from './words.ts';

export const DRAGGED_AGENT = 'application/x-qv-org-agent';

export interface Chart {
  /** The id of the dragged agent. The browser reveals a drag's data only when it is dropped, too late to refuse it. */
  dragId: string;
  roster(): Agent[];
  reparent(agentId: string, managerId: string): Promise<void>;
  archive(agentId: string): Promise<void>;
  read(): Promise<void>;
}

export const nameOf = ({ id, name }: Agent) => plainAgentName(name ?? '') || id;

export function treeNode(first: PlacedAgent, chart: Chart): LiveRow<PlacedAgent> {
  const { id } = first;
  let agent = first;
  let drawn = '';

  const move = button('ghost tiny-btn', () => t('reports_to_menu'), offerManagers);
  move.ariaHasPopup = 'menu';
  const archive = iconButton('archive', () => t('archive_agent'), askToArchive);
  const who = h('.org-who');
  const actions = h(
    '.org-actions',
    { ondblclick: (event) => event.stopPropagation() },
    move,
    iconButton('plus', () => t('add_report'), addReport),
    archive,
  );
  const row = h(
    'li.org-node',
    {
      role: 'treeitem',
      tabIndex: 0,
      dataset: { writeRow: '' },
      ondblclick: open,
      onkeydown: ({ key, target, currentTarget }) =>
        void (key === 'Enter' && target === currentTarget && open()),
      ondragstart: pickUp,
      ondragend: () => (chart.dragId = ''),
    },
    who,
    actions,
  );
  dragAs(row, DRAGGED_AGENT, id);
  takeDrops(
    row,
    DRAGGED_AGENT,
    (dragged) => void chart.reparent(dragged, id),
    () => canDrop(chart.roster(), chart.dragId, id),
  );

  /** Shows only the avatar while dragging: the whole row would hide the target. */
  function pickUp({ dataTransfer }: DragEvent) {
    chart.dragId = id;
    dataTransfer?.setDragImage(who.firstElementChild ?? row, 0, 0);
  }

  function open() {
    listAgent(agent);
    void selectAgent(id);
  }

  function offerManagers() {
    const roster = chart.roster();
    const entry = (managerId: string, label: string) => ({ label, run: () => chart.reparent(id, managerId) });
    const targets = placedAgents(roster).filter((target) => canDrop(roster, id, target.id));
    openMenu(
      move,
      [
        ...targets.map((target) => entry(target.id, nameOf(target))),
        targets.length > 0 && 'divider',
        { ...entry('', t('top_level')), disabled: !canDrop(roster, id, '') },
      ],
      { label: t('reports_to') },
    );
  }

  async function addReport() {
    await openCreateAgent({ managerId: id });
    if (row.isConnected) await chart.read();
  }

  async function askToArchive() {
    if (isUnderWay(archive)) return;
    const isSure = await confirmDialog({
      title: () => t('archive_confirm', { name: inOwnDirection(nameOf(agent)) }),
      body: () => t('archive_hint'),
      confirm: () => t('archive_agent'),
      danger: true,
    });
    if (isSure) await oneWrite(archive, () => chart.archive(id), { marks: false });
  }

  function update(now: PlacedAgent) {
    agent = now;
    const { depth, reports, name, role, status, metadata } = now;
    row.ariaLevel = String(depth + 1);
    row.style.setProperty('--depth', String(depth));
    const facts = JSON.stringify([reports, name, role, status, metadata]);
    if (facts !== drawn) fill(who, whoItIs(now));
    drawn = facts;
    // the button's accessible name begins with the agent: "Reports to… Maya" would say the opposite
    move.ariaLabelledByElements = [who.querySelector('bdi')!, move];
  }
  update(first);
  return { row, update };
}

function whoItIs(agent: PlacedAgent) {
  const { role, reports, status } = agent;
  const hasRole = roleLabel(role) !== '';
  return [
    agentFace(agent),
    h(
      '.meta',
      h(
        '.name',
        h('bdi', { 'data-row-name': '' }, nameOf(agent)),
        status === 'paused' && h('span.status-badge.paused', () => t('status_paused')),
      ),
      h(
        '.sub',
        hasRole && h('bdi', () => roleLabel(role)),
        hasRole && reports > 0 && ' · ',
        reports > 0 &&
          h('bdi', () => (reports === 1 ? t('reports_count_one') : `${reports} ${t('reports_count')}`)),
      ),
    ),
  ];
}
