// The current runs of all agents, read again every few seconds while visible.
import { fewAtOnce } from '../../../../shared/few-at-once.ts';
import type { RunSummary } from '../../../../shared/run-events.ts';
import { oneWrite } from '../../../controls/one-write.ts';
import { panelRow } from '../../../controls/panel-parts.ts';
import { panelList, panelRead } from '../../../controls/panel-read.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { readTeam } from '../../chat/agents/index.ts';
import { goToConversation } from '../../chat/conversations/index.ts';
import { untilPanelLeaves } from '../../ground/layout/index.ts';
import { stateOfVisit } from '../../ground/place/index.ts';
import { cardButton, cardTitle, finish } from './card-parts.ts';
import { askedNow } from './task-rules.ts';
import { t } from './words.ts';

const REFRESH_MS = 6000;
const TITLES_AT_ONCE = 5;

interface LiveRun extends RunSummary {
  agentName: string;
  topic: string;
}

/** The ids of runs that were asked to stop, kept even when the tab is closed. */
const stopping = stateOfVisit('business', () => new Set<string>());

export function runningWorkView() {
  const own = qv2OfOpenBusiness();
  /** The titles of conversations, by run id. */
  const topics = new Map<string, string>();
  let last: RunSummary[] = [];
  let turn = 0;
  const everAsked = new Set<string>();
  /** Whether all working agents have been asked for their runs since the view was opened. */
  let isWhole = false;
  const list = panelList(runningCard, () => t('no_running_work'));
  const partial = h('p.panel-hint.running-partial', { role: 'status' });
  let timer: number | undefined;

  async function load() {
    clearTimeout(timer);
    const withRuns = new Set(last.map(({ agent_id }) => agent_id));
    const team = (await readTeam()).map((agent) => ({
      ...agent,
      isBusy: agent.hasOpenWork || withRuns.has(agent.id),
    }));
    const names = new Map(team.map(({ id, name }) => [id, name]));
    const asked = askedNow(team, turn++);
    const { runs: found, failed } = await own.runningWork(asked);
    const answered = new Set(asked.filter((id) => !failed.includes(id)));
    last = [...found, ...last.filter(({ agent_id }) => names.has(agent_id) && !answered.has(agent_id))].sort(
      (one, other) => (other.created_at ?? '').localeCompare(one.created_at ?? '', 'en'),
    );
    for (const id of asked) everAsked.add(id);
    isWhole = team.every(({ id, isBusy }) => !isBusy || everAsked.has(id));
    await readTopics(found.filter(({ id, conversation_id }) => conversation_id && !topics.has(id)));
    const named = last.map((run) => ({
      ...run,
      agentName: names.get(run.agent_id) || run.agent_id,
      topic: topics.get(run.id) ?? '',
    }));
    return { runs: named, unread: failed.length };
  }

  /** Reads the titles of the runs' conversations. If a title can't be read, its run is shown without one. */
  function readTopics(runs: RunSummary[]) {
    return fewAtOnce(TITLES_AT_ONCE, new Set(runs.map((run) => run.agent_id)), async (agentId) => {
      const answer = await own.listConversations(agentId).catch(() => undefined);
      if (!answer) return;
      for (const run of runs.filter(({ agent_id }) => agent_id === agentId))
        topics.set(run.id, answer.conversations?.find(({ id }) => id === run.conversation_id)?.title ?? '');
    });
  }

  function paint({ runs, unread }: { runs: LiveRun[]; unread: number }) {
    list.show(runs);
    // if some agents couldn't be read, the text "nothing runs" might be wrong, so the empty list is hidden
    list.node.hidden = !runs.length && unread > 0;
    partial.hidden = !unread;
    localize(partial, () =>
      t(unread === 1 ? 'running_work_partial_one' : 'running_work_partial', { n: unread }),
    );
    readLater(isWhole ? REFRESH_MS : 0);
  }

  function readLater(afterMs = REFRESH_MS) {
    timer = window.setTimeout(() => {
      if (view.node.isConnected) void (document.hidden ? readLater() : view.read());
    }, afterMs);
  }

  const view = panelRead({ name: 'background_tasks', content: [list.node, partial], load, paint });
  untilPanelLeaves(() => clearTimeout(timer));
  return view;
}

function runningCard({ id, agent_id, conversation_id, created_at, agentName }: LiveRun) {
  const own = qv2OfOpenBusiness();
  const { row, text, actions } = panelRow(iconEl('bolt', 16));
  const topicLine = h('.task-about', { dir: 'auto', 'data-row-name': '' });
  const stateLine = h('.panel-row-line');
  text.append(cardTitle(agentName, created_at), topicLine, stateLine);

  const asked = stopping();
  const sayStopping = () => finish(stop, () => t('run_cancel_pending'));
  const stop = cardButton('pause', 'stop', async () => {
    if (!(await oneWrite(stop, () => own.cancelRun(agent_id, id), { marks: false }))) return;
    asked.add(id);
    sayStopping();
  });
  if (asked.has(id)) sayStopping();
  const open = () => goToConversation(agent_id, conversation_id);
  if (conversation_id) actions.append(button('', () => t('open'), open));
  actions.append(stop);

  let waited: boolean | undefined;
  function update({ topic, status }: LiveRun) {
    if (topicLine.textContent !== topic) topicLine.textContent = topic;
    const waits = status === 'awaiting_approval' || status === 'awaiting_user_input';
    if (waits === waited) return;
    waited = waits;
    localize(stateLine, () => t(waits ? 'nav_waiting' : 'nav_working')).classList.toggle('warn', waits);
  }
  return { row, update };
}
