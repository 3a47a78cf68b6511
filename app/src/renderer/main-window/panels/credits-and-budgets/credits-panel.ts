// The panel with the remaining credits, and how many each agent has used. Amounts of money aren't shown.
import './credits-and-budgets.css';
import type { SpendLog } from '../../../../shared/records/panel.ts';
import { choiceButtons } from '../../../controls/choice-buttons.ts';
import { meter } from '../../../controls/meter.ts';
import { panelCard } from '../../../controls/panel-card.ts';
import { panelSection } from '../../../controls/panel-parts.ts';
import { panelRead } from '../../../controls/panel-read.ts';
import { plainAgentName } from '../../../shared/agent-name.ts';
import { button, type Words } from '../../../shared/element.ts';
import { fill, h, type Child } from '../../../shared/h.ts';
import { appendRows, firstRows } from '../../../shared/long-list.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { formatNumber, joined } from '../../../words/figures.ts';
import { relTime } from '../../../words/relative-time.ts';
import { runChannelText, runStatusText } from '../../../words/run-words.ts';
import { destinations, openPanel, refreshWith } from '../../ground/layout/index.ts';
import { t } from './words.ts';

export { words } from './words.ts';

const PERIODS = ['today', '7d', '30d', 'all'] as const;
const MOST_RUNS = 40;

const creditsState = { period: '30d' as (typeof PERIODS)[number], hideHeartbeat: true };

type AgentUse = NonNullable<SpendLog['by_agent']>[number];
type RunUse = NonNullable<SpendLog['runs']>[number];

export function openCredits(accountPlanName: (plan: string) => string) {
  const own = qv2OfOpenBusiness();
  const body = openPanel('credits_title');
  const figures = h('div');
  const drawn = { agents: firstRows(), runs: firstRows() };
  const { node, read, readAnew } = panelRead({
    name: 'credits_title',
    content: figures,
    load: () => own.spendLog(creditsState.period, creditsState.hideHeartbeat),
    paint({ balance, totals, by_agent, runs }) {
      const plan = balance?.plan;
      const agents = (by_agent ?? []).toSorted((one, other) => (other.credits ?? 0) - (one.credits ?? 0));
      fill(
        figures,
        h(
          '.stat-tiles',
          statTile(() => t('credits_left'), balance?.balance ?? 0, plan && (() => accountPlanName(plan))),
          statTile(
            () => t('credits_used'),
            totals?.credits ?? 0,
            () => counted(totals?.events, 'runs_unit'),
          ),
        ),
        section('by_agent', agents, (use) => agentRow(use, agents[0]?.credits || 1), drawn.agents),
        section('recent_runs', (runs ?? []).slice(0, MOST_RUNS), runRow, drawn.runs),
      );
    },
  });
  body.append(filterRow(readAnew), node);
  refreshWith(read);
  return read();
}

function filterRow(onChosen: () => unknown) {
  const periods = choiceButtons({ class: 'segmented', name: () => t('period') }, PERIODS, (period) =>
    button(
      '',
      () => t(`period_${period}`),
      () => choose({ period }),
    ),
  );
  const hide = h('input', {
    type: 'checkbox',
    onchange: () => choose({ hideHeartbeat: hide.checked }),
  }) as HTMLInputElement;
  function mark() {
    periods.mark(creditsState.period);
    hide.checked = creditsState.hideHeartbeat;
  }
  function choose(choice: Partial<typeof creditsState>): unknown {
    Object.assign(creditsState, choice);
    mark();
    return onChosen();
  }
  mark();
  return h(
    '.credit-filters',
    periods.node,
    h('label', hide, () => t('hide_maintenance')),
    button(
      '',
      () => t('budgets_title'),
      () => destinations.go('btn-budgets'),
    ),
  );
}

const counted = (count: number | undefined, unit: 'credits_unit' | 'runs_unit') =>
  `${formatNumber(count ?? 0)} ${t(count === 1 ? `${unit}_one` : unit)}`;

const nameOf = ({ agent_name, agent_id }: RunUse) => plainAgentName(agent_name ?? '') || (agent_id ?? '');

const statTile = (label: Words, value: number, note?: Words) =>
  h(
    '.stat-tile',
    h('p.muted', label),
    h(
      'p.stat-value',
      h('bdi', () => formatNumber(value)),
    ),
    note && h('p.panel-hint', note),
  );

function section<Item>(
  key: 'by_agent' | 'recent_runs',
  items: Item[],
  build: (item: Item) => HTMLElement,
  drawn: ReturnType<typeof firstRows>,
): Child {
  if (!items.length) return null;
  const made = panelSection(() => t(key));
  const list = h('ul.panel-rows.credit-rows', { dataset: { list: key } });
  made.append(appendRows(list, items, build, drawn));
  return made;
}

function agentRow(use: AgentUse, most: number) {
  const bar = meter(() => nameOf(use));
  bar.show(Math.round(((use.credits ?? 0) / most) * 100));
  const { row, show } = panelCard(
    bar.element,
    h('p.panel-hint', () => counted(use.events, 'runs_unit')),
  );
  show({
    icon: use.is_manager ? 'team' : 'person',
    title: nameOf(use),
    standing: () => counted(use.credits, 'credits_unit'),
  });
  return row;
}

function runRow(run: RunUse) {
  const facts = () => joined(relTime(run.created_at), runChannelText(run.channel), runStatusText(run.status));
  const { row, show } = panelCard(h('p.panel-row-line', facts));
  show({ icon: 'clock', title: nameOf(run), standing: () => counted(run.credits, 'credits_unit') });
  return row;
}
