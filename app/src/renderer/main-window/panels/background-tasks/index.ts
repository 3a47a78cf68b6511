// The agents' background tasks, and the screens that they have made.
import { lateWithWords } from '../../../words/late-words.ts';
import { offerPanel } from '../../ground/layout/index.ts';
import type { TasksTab } from './tasks-panel.ts';

const tasks = lateWithWords(() => import('./tasks-panel.ts'));
const screens = lateWithWords(() => import('./agent-screens.ts'));

/** Opens the panel on a tab, by default on the tab chosen last. */
export const openTasks = (tab?: TasksTab) => tasks.open((it) => it.openTasks(tab));

export function startTasks() {
  offerPanel('btn-tasks', () => openTasks());
  offerPanel('btn-screens', () => screens.open((it) => it.openAgentScreens()));
}
