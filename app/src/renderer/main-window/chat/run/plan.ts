// The agent's checklist for its work, shown under the newest message.
import type { RunPlan } from '../../../../shared/records/chat.ts';
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { t } from '../../../words/lookup.ts';
import { whenOpened } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { transcript, turnTail } from '../transcript/index.ts';
import { onRunEvent } from './run-event-table.ts';
import { changeRun } from './run-state.ts';

const statusesByClass = Object.entries({
  done: ['done', 'completed', 'complete'],
  active: ['running', 'active', 'in_progress', 'in-progress', 'doing', 'current'],
  blocked: ['blocked', 'waiting'],
  failed: ['failed', 'error'],
});

export function startPlan() {
  onRunEvent('execution_plan', ({ metadata }) => renderPlan(metadata?.plan));
  whenOpened.fill('plan', (answer) => {
    if (answer?.execution_plan) renderPlan(answer.execution_plan);
  });
  turnTail.fill('planCopy', ({ tail }) => {
    if (state.run.plan) tail.append(drawPlan(state.run.plan));
  });
}

/** Shows the plan. If it has no list of steps, removes the plan that was shown before. */
function renderPlan(plan: RunPlan | undefined) {
  changeRun({ plan: plan && Array.isArray(plan.steps) ? plan : null });
  transcript().paintTurnTail();
}

function drawPlan({ title, steps }: RunPlan) {
  const items = steps.map((step) => {
    const item = el('li', classOf(step?.status));
    item.append(el('bdi', '', step?.title || step?.name || ''));
    if (item.matches('.done')) item.prepend(iconEl('check', 14));
    if (item.matches('.failed')) item.prepend(iconEl('close', 14));
    if (item.matches('.active')) item.ariaCurrent = 'step';
    return item;
  });
  const done = items.filter((item) => item.matches('.done')).length;

  const plan = el('section', 'plan-inline');
  plan
    .appendChild(el('div', 'plan-title'))
    .append(
      iconEl('steps', 14),
      el('bdi', '', title || (() => t('plan_title'))),
      el('span', 'plan-count', `${done}/${steps.length}`),
    );
  plan.appendChild(el('ol')).append(...items);
  return plan;
}

function classOf(status: string | undefined): string {
  const said = String(status).toLowerCase();
  return statusesByClass.find(([, statuses]) => statuses.includes(said))?.[0] ?? '';
}
