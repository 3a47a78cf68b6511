import { shortened } from '../../../../shared/cut.ts';
import { route } from '../../../../shared/platform-path.ts';
import type { Flow, FlowStep } from '../../../../shared/records/panel.ts';
import { actionButton, askingButton, panelCard } from '../../../controls/panel-card.ts';
import { panelForm, sendAndClear } from '../../../controls/panel-form.ts';
import { endCopies } from '../../../controls/working-copy.ts';
import { h } from '../../../shared/h.ts';
import { localize, nameControl } from '../../../shared/localized-nodes.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { joined } from '../../../words/figures.ts';
import { runStatusText } from '../../../words/run-words.ts';
import { panelCopy, panelPartCopy } from '../../ground/panel-copy.ts';
import { t } from './words.ts';

/** A step's text is both its name and the instruction for the agent. */
export const stepOf = (text: string) => ({ title: text.trim(), instructions: text.trim() });

const inOrder = ({ steps = [] }: Pick<Flow, 'steps'>) =>
  steps.toSorted((one, other) => (one.idx ?? 0) - (other.idx ?? 0));

export function flowCard(flow: Flow, readAgain: () => Promise<void>): LiveRow<Flow> {
  const own = qv2OfOpenBusiness();
  let steps: FlowStep[] = [];
  let lastMove: Promise<unknown> = Promise.resolve();
  const list = h('ol.flow-steps');
  const next = h('input', {
    dir: 'auto',
    placeholder: () => t('flow_add_step'),
    ariaLabel: () => t('flow_add_step'),
  });
  const adding = panelForm({
    className: 'flow-add',
    fields: next,
    submit: () => t('add'),
    keeps: {
      ...panelPartCopy('flows_title', 'flow', flow.id, 'step', route`/api/agents/flows#${flow.id}`),
      fields: { next },
    },
    check: () => !next.value.trim() && [next, () => t('flow_needs_step')],
    send: () => sendAndClear([next], () => own.addFlowStep(flow.id, stepOf(next.value))).then(readAgain),
  });
  const rows = rowsById(list, stepRow, next);
  const { row, actions, show } = panelCard(list, adding.form);
  actions.append(
    askingButton(
      'ghost',
      () => t('archive'),
      () => t('flow_archive_ask'),
      async () => {
        await own.updateFlow(flow.id, { status: 'archived' });
        endCopies(panelCopy('flows_title', 'flow', flow.id));
        await readAgain();
      },
    ),
  );

  /** Moves a step. Moves are sent in turn, each with the whole order, including steps that agents have added. */
  function reorderStep(stepId: string, delta: number) {
    const moved = lastMove.then(async () => {
      const now = (await own.listFlows()).flows?.find(({ id }) => id === flow.id);
      const ids = (now ? inOrder(now) : steps).map(({ id }) => id);
      const from = ids.indexOf(stepId);
      if (from < 0 || !ids[from + delta]) return;
      await own.reorderFlowSteps(flow.id, ids.toSpliced(from, 1).toSpliced(from + delta, 0, stepId));
      await readAgain();
    });
    lastMove = Promise.allSettled([moved]);
    return moved;
  }

  function stepRow(first: FlowStep): LiveRow<FlowStep> {
    const { id } = first;
    const number = h('span.flow-step-number');
    const label = h('bdi', { 'data-row-name': '' });
    const status = h('span.muted');
    const mover = (sign: string, name: 'flow_step_up' | 'flow_step_down', delta: number) =>
      nameControl(
        actionButton('ghost tiny-btn', sign, () => reorderStep(id, delta)),
        () => t(name),
      );
    const [up, down] = [mover('↑', 'flow_step_up', -1), mover('↓', 'flow_step_down', 1)];
    const remove = askingButton(
      'ghost tiny-btn',
      '✕',
      () => t('flow_step_remove_ask'),
      () => own.deleteFlowStep(flow.id, id).then(readAgain),
      () => t('flow_step_remove'),
    );

    function update(step: FlowStep) {
      const at = steps.indexOf(step);
      number.textContent = String(at + 1);
      label.textContent = step.title || step.instructions || id;
      localize(status, () => {
        const word = step.status !== 'pending' && runStatusText(step.status);
        return word ? ` · ${word}` : '';
      });
      up.ariaDisabled = at === 0 ? 'true' : null;
      down.ariaDisabled = at === steps.length - 1 ? 'true' : null;
    }
    update(first);
    const text = h('.set-text', h('span.flow-step-text', label, status));
    return {
      row: h('li', { tabIndex: -1, dataset: { writeRow: '' } }, number, text, up, down, remove),
      update,
    };
  }

  function update({ title, objective, status, progress, steps: listed }: Flow) {
    show({
      icon: 'bolt',
      title: title || flow.id,
      standing: () => joined(runStatusText(status), `${progress ?? 0}%`),
      about: shortened(objective, 200),
    });
    steps = inOrder({ steps: listed });
    rows.show(steps);
  }
  return { row, update };
}
