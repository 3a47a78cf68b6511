// The panel with the goals of the open business (`company`), which all its agents see, and those of the open agent.
import { route } from '../../../../shared/platform-path.ts';
import './goals.css';
import type { BusinessCalls } from '../../../../shared/channels.ts';
import type { Goal, Written } from '../../../../shared/records/panel.ts';
import { panelForm, sendAndClear } from '../../../controls/panel-form.ts';
import { panelSection } from '../../../controls/panel-parts.ts';
import { panelList, panelRead } from '../../../controls/panel-read.ts';
import type { CopyPlace } from '../../../controls/working-copy.ts';
import type { Words } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { joined } from '../../../words/figures.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { openPanel, refreshWith } from '../../ground/layout/index.ts';
import { panelCopy, panelPartCopy } from '../../ground/panel-copy.ts';
import { agentName, place } from '../../ground/place/index.ts';
import { openWithRoster } from '../wait-for-roster/index.ts';
import { goalCard, type GoalLayer } from './goal-card.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export const openGoals = () => openWithRoster('goals_title', showGoals);

function showGoals() {
  const ours = qv2OfOpenBusiness();
  const { agentId } = place;
  const name = agentName();
  const body = openPanel('goals_title', { sub: name });
  const readAgain = (): Promise<void> => reading.read();
  const company = goalSection(
    () => t('company_goals'),
    () => t('no_company_goals'),
    companyLayer(ours),
    readAgain,
    panelCopy('goals_title', 'goal'),
  );
  const own = goalSection(
    () => joined(t('agent_goals'), name && inOwnDirection(name)),
    () => t('no_agent_goals'),
    agentLayer(ours, agentId),
    readAgain,
    panelPartCopy('goals_title', 'agent', agentId, 'goal', route`/api/agents/${agentId}`),
  );
  const reading = panelRead({
    name: 'goals_title',
    content: [company.section, agentId ? own.section : null],
    load: () => Promise.all([ours.listOrgGoals(), agentId ? ours.listAgentGoals(agentId) : null]),
    paint([ofCompany, ofAgent]) {
      company.show(ofCompany.goals ?? []);
      own.show(ofAgent?.goals ?? []);
    },
  });
  body.append(reading.node);
  refreshWith(readAgain);
  return reading.read();
}

const companyLayer = (ours: BusinessCalls): GoalLayer => ({
  read: async () => (await ours.listOrgGoals()).goals ?? [],
  create: (goal) => ours.createOrgGoal(goal),
  change: (id, patch) => ours.updateOrgGoal(id, patch),
});

const agentLayer = (ours: BusinessCalls, agentId: string): GoalLayer => ({
  read: async () => (await ours.listAgentGoals(agentId)).goals ?? [],
  create: (goal) => ours.createAgentGoal(agentId, goal),
  change: (id, patch) => ours.updateAgentGoal(agentId, id, patch),
  run: (id) => ours.runAgentGoal(agentId, id),
  remove: (id) => ours.deleteAgentGoal(agentId, id),
});

function goalSection(
  heading: Words,
  empty: Words,
  layer: GoalLayer,
  readAgain: () => Promise<void>,
  next: CopyPlace,
) {
  const section = panelSection(heading);
  section.dataset.namedRow = ''; // adds the section's heading to the accessible name of its "Create" button
  const list = panelList<Goal>((goal) => goalCard(goal, layer, readAgain), empty);
  section.append(
    goalComposer(next, (goal) => layer.create(goal).then(readAgain)),
    list.node,
  );
  return { section, show: list.show };
}

function goalComposer(next: CopyPlace, create: (goal: Written<Goal>) => Promise<unknown>) {
  const named = (key: 'goal_title' | 'goal_objective') => ({
    dir: 'auto',
    placeholder: () => t(key),
    ariaLabel: () => t(key),
  });
  const title = h('input', named('goal_title'));
  const objective = h('textarea', { ...named('goal_objective'), rows: 2 });
  return panelForm({
    className: 'goal-composer',
    fields: [title, objective],
    keeps: { ...next, fields: { title, objective } },
    submit: () => t('create'),
    check: () => !title.value.trim() && [title, () => t('goal_needs_title')],
    send: () =>
      sendAndClear([title, objective], () =>
        create({ title: title.value.trim(), objective: objective.value.trim() }),
      ),
  }).form;
}
