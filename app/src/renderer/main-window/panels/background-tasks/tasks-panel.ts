// The business's background work in four tabs: running, upcoming, failed, and the tasks of the open agent.
import './background-tasks.css';
import type { AgentTask } from '../../../../shared/records/panel.ts';
import { panelList, panelRead, type PanelRead } from '../../../controls/panel-read.ts';
import { tabBar } from '../../../controls/tabs.ts';
import { fill, h } from '../../../shared/h.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { readTeam } from '../../chat/agents/index.ts';
import { openPanel, refreshWith } from '../../ground/layout/index.ts';
import { place } from '../../ground/place/index.ts';
import { runningWorkView } from './running-work.ts';
import { taskCard } from './task-card.ts';
import { isBookkeeping } from './task-rules.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const TABS = [
  { id: 'running', label: () => t('nav_running_now') },
  { id: 'upcoming', label: () => t('tasks_upcoming') },
  { id: 'failed', label: () => t('tasks_failed') },
  { id: 'agent', label: () => t('tasks_agent') },
] as const;

export type TasksTab = (typeof TABS)[number]['id'];

let tasksTab: TasksTab = 'running';

export function openTasks(tab = tasksTab) {
  const page = h('.tasks-page', { role: 'tabpanel' });
  let view: PanelRead;
  const bar = tabBar([...TABS], ({ id }, button) => {
    tasksTab = id;
    view = id === 'running' ? runningWorkView() : tasksView(id);
    fill(page, view.node).ariaLabelledByElements = [button];
    void view.read();
  });
  fill(openPanel('background_tasks'), bar.node, page);
  refreshWith(() => view.read());
  bar.select(tab);
}

function tasksView(tab: Exclude<TasksTab, 'running'>) {
  const own = qv2OfOpenBusiness();
  const ofFailed = tab === 'failed';
  const list = panelList<AgentTask>(
    () => taskCard(ofFailed, () => reading),
    () => t(ofFailed ? 'no_failed_tasks' : 'no_tasks'),
  );
  const reading: PanelRead = panelRead({
    name: 'background_tasks',
    content: list.node,
    load: { upcoming: own.upcomingTasks, failed: own.failedTasks, agent: tasksOfOpenAgent }[tab],
    paint: ({ tasks }) => list.show((tasks ?? []).filter((task) => ofFailed || !isBookkeeping(task))),
  });
  return reading;
}

async function tasksOfOpenAgent(): Promise<{ tasks?: AgentTask[] }> {
  const own = qv2OfOpenBusiness();
  const team = await readTeam();
  const { agentId } = place;
  if (!agentId) return {};
  const { tasks } = await own.listTasks(agentId);
  const agent_name = team.find(({ id }) => id === agentId)?.name;
  return { tasks: tasks?.map((task) => ({ ...task, agent_id: agentId, agent_name })) };
}
