// A task and its buttons. A change is shown in the row, so that a paused task doesn't disappear from view.
import type { AgentTask } from '../../../../shared/records/panel.ts';
import { oneWrite, sayWhy } from '../../../controls/one-write.ts';
import { panelRow } from '../../../controls/panel-parts.ts';
import type { PanelRead } from '../../../controls/panel-read.ts';
import { iconEl } from '../../../look/icons.ts';
import { plainAgentName } from '../../../shared/agent-name.ts';
import { button } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { controlsUnderWay } from '../../../shared/under-way.ts';
import { joined } from '../../../words/figures.ts';
import { runStatusText } from '../../../words/run-words.ts';
import { cardButton, cardTitle, finish, relabel } from './card-parts.ts';
import { hasFailed, isDone, reactivationOf, taskTitle } from './task-rules.ts';
import { t } from './words.ts';

const asAction = { marks: false };

/**
 * The card of a task. `amongFailed`: the task is in the list of failed tasks, whatever its status says. `reading`
 * returns the object that reads the list of tasks, to be told of each change.
 */
export function taskCard(
  amongFailed: boolean,
  reading: () => Pick<PanelRead, 'outdate'>,
): LiveRow<AgentTask> {
  const { row, text, actions } = panelRow(iconEl('clock', 16));
  const changed = () => reading().outdate();

  function update(task: AgentTask) {
    // a button that still waits for its answer isn't replaced: the owner could press the new one again
    if (controlsUnderWay(row).length) return;
    const failed = amongFailed || hasFailed(task);
    const paintText = () => fill(text, linesOf(task, failed));
    paintText();
    fill(
      actions,
      !failed && [runButton(task), !isDone(task) && pauseButton(task, () => (paintText(), changed()))],
      reactivateButton(task, failed, () => {
        task.status = 'active';
        fill(text, linesOf(task, false));
        for (const other of actions.querySelectorAll('button:enabled')) other.remove();
        changed();
      }),
    );
  }
  return { row, update };
}

function linesOf(task: AgentTask, failed: boolean) {
  const { agent_name, agent_id, next_run_at, last_failure_at, status, last_status, last_error } = task;
  const statuses = () => joined(...new Set([status, last_status].map(runStatusText)));
  return [
    cardTitle(plainAgentName(agent_name || agent_id || ''), next_run_at || last_failure_at, () =>
      runStatusText(status),
    ),
    h(
      '.task-about',
      { dir: 'auto', class: status === 'paused' && 'muted', 'data-row-name': '' },
      taskTitle(task),
    ),
    statuses() !== '' && h('.panel-row-line', () => `${t('exec_status')}: ${statuses()}`),
    failed &&
      !!last_error &&
      h('.panel-row-line.bad', () => `${t('task_last_error')}: `, h('bdi', last_error.slice(0, 300))),
  ];
}

function runButton({ agent_id = '', id }: AgentTask) {
  const own = qv2OfOpenBusiness();
  const control = cardButton('play', 'run_now', async () => {
    if (await oneWrite(control, () => own.taskAction(agent_id, id, 'run-now'), asAction))
      finish(control, () => t('run_done'));
  });
  return control;
}

function pauseButton(task: AgentTask, onChange: () => void) {
  const own = qv2OfOpenBusiness();
  const isPaused = () => task.status === 'paused';
  const paint = () =>
    isPaused() ? relabel(control, 'play', 'activate') : relabel(control, 'pause', 'pause');
  const control: HTMLButtonElement = button('task-pause', undefined, () => oneWrite(control, flip, asAction));

  async function flip() {
    await own.taskAction(task.agent_id ?? '', task.id, isPaused() ? 'resume' : 'pause');
    task.status = isPaused() ? 'active' : 'paused';
    paint();
    onChange();
  }
  return paint();
}

function reactivateButton(task: AgentTask, failed: boolean, onDone: () => void) {
  const own = qv2OfOpenBusiness();
  const way = reactivationOf(task, failed);
  if (!way) return null;
  const control = button('primary', () => t(way.label), reactivate);

  async function reactivate() {
    let hasChanged = false;
    const send = async () => (hasChanged = !!(await own.reactivateTask(task.id, way?.body)).conflict);
    if (!(await oneWrite(control, send, asAction))) return;
    control.classList.remove('primary');
    finish(control, hasChanged ? undefined : () => t('reactivated'));
    if (hasChanged) sayWhy(control, () => t('reactivate_changed'));
    else onDone();
  }
  return control;
}
