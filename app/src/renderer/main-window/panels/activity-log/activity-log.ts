// The activity log: each run of the open conversation, with the tools that it used and their outcomes.
import './activity-log.css';
import { shortened } from '../../../../shared/cut.ts';
import type { ActivityLogRun } from '../../../../shared/records/chat.ts';
import { iconLabel } from '../../../controls/icon-label.ts';
import { literal } from '../../../controls/panel-parts.ts';
import { panelRead } from '../../../controls/panel-read.ts';
import { iconEl } from '../../../look/icons.ts';
import { fill, h } from '../../../shared/h.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { formatNumber, joined } from '../../../words/figures.ts';
import { relTime } from '../../../words/relative-time.ts';
import { runChannelText, runStatusText } from '../../../words/run-words.ts';
import { openPanel, refreshWith } from '../../ground/layout/index.ts';
import { place } from '../../ground/place/index.ts';
import { OK_STATES, detailText, plainReply, showsTrigger, toneOf } from './run-rules.ts';
import { t } from './words.ts';

export { words } from './words.ts';

type Tool = NonNullable<ActivityLogRun['tools']>[number];

export async function openActivityLog() {
  const own = qv2OfOpenBusiness();
  const { agentId, conversationId } = place;
  const body = openPanel('truth_title');
  if (!agentId || !conversationId) return body.append(h('p.empty', () => t('truth_no_conversation')));

  const list = h('div');
  const { node, read } = panelRead({
    name: 'truth_title',
    content: [h('p.muted', () => t('truth_hint')), list],
    load: () => own.activityLog(agentId, conversationId),
    paint({ runs, delegations }) {
      if (!runs?.length)
        return void fill(
          list,
          h('p.panel-none', () => t('truth_empty')),
        );
      fill(list, h('ul.panel-rows', runs.map(runCard), delegations?.map(delegationRow)));
    },
  });
  body.append(node);
  refreshWith(read);
  await read();
}

function runCard(run: ActivityLogRun) {
  const { status, channel, model, trigger, tools, error, reply } = run;
  const credits = run.credits_burned ?? run.credits ?? 0;
  const quote = (className: string, key: 'triggered_by' | 'blocked_because', text: string) =>
    h(
      'p',
      { class: className },
      h('span.run-label', () => t(key)),
      ' ',
      h('bdi', text),
    );
  return h(
    'li.logged-run',
    h(
      '.run-head',
      runStatusText(status) && h('span.run-pill', { class: toneOf(status) }, () => runStatusText(status)),
      h('span', () => joined(relTime(run.created_at), runChannelText(channel))),
      model && literal(model),
      h(
        'span.run-credits',
        () => `${formatNumber(credits)} ${t(credits === 1 ? 'credits_unit_one' : 'credits_unit')}`,
      ),
    ),
    trigger && showsTrigger(channel) && quote('run-trigger', 'triggered_by', shortened(trigger, 240)),
    tools?.length ? h('ul.run-tools', tools.map(toolLine)) : h('p.run-no-tools', () => t('no_tools_ran')),
    error && quote('failure', 'blocked_because', shortened(error, 300)),
    reply && h('p.run-reply', { dir: 'auto' }, shortened(plainReply(reply), 320)),
  );
}

function toolLine({ tool, status, inner_status, detail, error }: Tool) {
  const outcome = inner_status || status || '';
  const isGood = OK_STATES.has(outcome);
  const details = shortened(detailText(detail ?? {}), 160);
  return h(
    'li',
    { class: isGood ? 'good' : 'bad' },
    iconEl(isGood ? 'check' : 'close', 12),
    h(
      'div',
      literal(tool ?? ''),
      h('bdi.tool-outcome', outcome),
      details && h('bdi.muted', details),
      error && h('bdi.failure', shortened(error, 120)),
    ),
  );
}

const delegationRow = ({ status }: { status?: string }) =>
  h(
    'li.logged-run',
    iconLabel('team', () => joined(t('subagent'), runStatusText(status) || (status ?? ''))),
  );
