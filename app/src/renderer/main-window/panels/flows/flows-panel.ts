// The panel with the business's flows that aren't archived, and a form for a new one.
import { route } from '../../../../shared/platform-path.ts';
import './flows.css';
import type { Flow } from '../../../../shared/records/panel.ts';
import { labelled } from '../../../controls/fields.ts';
import { sayWhy } from '../../../controls/one-write.ts';
import { focusFirstField, panelForm } from '../../../controls/panel-form.ts';
import { panelList, panelRead } from '../../../controls/panel-read.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { openPanel, refreshWith } from '../../ground/layout/index.ts';
import { panelPartCopy } from '../../ground/panel-copy.ts';
import { agentName, place } from '../../ground/place/index.ts';
import { openWithRoster } from '../wait-for-roster/index.ts';
import { flowCard, stepOf } from './flow-card.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export const openFlows = () => openWithRoster('flows_title', showFlows);

function showFlows() {
  const own = qv2OfOpenBusiness();
  const body = openPanel('flows_title');
  const readAgain = (): Promise<void> => reading.read();
  const add = button('', () => t('new_flow'), openComposer);
  const top = h(
    'div',
    { dataset: { writeRow: '' } },
    h(
      '.panel-lead',
      h('p', () => t('flows_hint')),
      add,
    ),
  );
  const composer = h('div');
  const list = panelList<Flow>(
    (flow) => flowCard(flow, readAgain),
    () => t('no_flows'),
  );
  const reading = panelRead({
    name: 'flows_title',
    content: [top, composer, list.node],
    load: () => own.listFlows(),
    paint: ({ flows }) => list.show((flows ?? []).filter(({ status }) => status !== 'archived')),
  });

  function openComposer() {
    sayWhy(add, place.agentId ? null : () => t('no_agents_yet'));
    if (!place.agentId) return;
    if (!composer.hasChildNodes()) composer.append(flowComposer(add, readAgain));
    focusFirstField(composer);
  }

  body.append(reading.node);
  refreshWith(readAgain);
  return reading.read();
}

function flowComposer(opener: HTMLElement, readAgain: () => Promise<void>) {
  const own = qv2OfOpenBusiness();
  const { agentId } = place;
  const title = h('input', { dir: 'auto' });
  const objective = h('textarea', { dir: 'auto', rows: 2 });
  const firstStep = h('input', { dir: 'auto' });
  const { form, close } = panelForm({
    className: 'flow-composer',
    heading: () => {
      const agent = agentName(agentId);
      return agent ? t('new_flow_for', { agent: inOwnDirection(agent) }) : t('new_flow');
    },
    fields: [
      labelled(() => t('name'), title),
      labelled(() => t('flow_objective'), objective),
      labelled(() => t('flow_first_step'), firstStep),
    ],
    submit: () => t('create'),
    opener,
    keeps: {
      ...panelPartCopy('flows_title', 'agent', agentId, 'flow', route`/api/agents/${agentId}`),
      fields: { title, objective, firstStep },
    },
    check: () => !title.value.trim() && [title, () => t('flow_needs_title')],
    async send() {
      await own.createFlow(agentId, {
        title: title.value.trim(),
        objective: objective.value.trim(),
        steps: firstStep.value.trim() ? [stepOf(firstStep.value)] : [],
      });
      await readAgain();
      close();
    },
  });
  return form;
}
