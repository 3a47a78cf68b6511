// "Steps so far": the steps of the agent's current run.
import { fill, h } from '../../shared/h.ts';
import { serverMs } from '../../shared/platform-time.ts';
import { opsRuns } from '../card-parts/status-line.ts';
import { forAgent, sayName } from '../live-model/agent-words.ts';
import { eventLabel } from '../live-model/event-lines.ts';
import { readEvents, type RunEvent } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { isOwnRun } from '../../../shared/own-chat.ts';
import { convLocal } from '../page/environment.ts';
import { Live } from '../page/routes.ts';
import { clip, str } from '../page/text.ts';
import { clockTime } from '../words/clock-time.ts';
import { t } from '../words/words.ts';
import { convOpen } from '../writing/conversation.ts';
import { panelAgent, panelMissions, panelWaiting, RS } from './panel-state.ts';

interface RunHere {
  id: string;
  at: number;
  /** True if the run belongs to the conversation on screen. */
  here: boolean;
  /** The run's conversation, if the owner can open it; else empty. */
  convId: string;
}

interface Step {
  text: string;
  detail: string;
  isBad: boolean;
  at: number;
  n: number;
}

const MOST = 80;

export const stepsEl = h('.cv-steps', { hidden: true });

let steps = { runId: '', cursor: '', rows: [] as Step[], seen: new Set<string>(), loaded: false };
let busy = false;
let shown = '';

export function shownRun(): RunHere | undefined {
  if (!RS.agentId || convLocal()) return undefined;
  if (RS.active) return { ...RS.active, here: true, convId: '' };
  const mission = panelMissions().findLast(({ finished, runId }) => !finished && runId);
  if (mission) return { id: mission.runId, at: mission.at, here: true, convId: '' };
  if (RS.fresh || panelWaiting().length) return undefined;
  const run = opsRuns(RS.agentId).find(({ conversation_id }) => !RS.convId || conversation_id !== RS.convId);
  if (!run) return undefined;
  return {
    id: run.id,
    at: serverMs(run.created_at),
    here: false,
    convId: isOwnRun(run) ? run.conversation_id : '',
  };
}

export async function loadSteps() {
  const run = shownRun();
  if ((run?.id ?? '') !== steps.runId) {
    steps = { runId: run?.id ?? '', cursor: '', rows: [], seen: new Set(), loaded: false };
  }
  const own = steps;
  const { agentId } = RS;
  if (run && RS.stepsOpen && !busy) {
    busy = true;
    const answer = await Live.steps(agentId, run.id, own.cursor).catch(() => undefined);
    busy = false;
    if (answer && own === steps) {
      const events = readEvents(answer);
      own.cursor = events[0]?.id || own.cursor;
      own.loaded = true;
      events.reverse().forEach(take);
    }
  }
  paintSteps();
}

function take(event: RunEvent) {
  if (steps.seen.has(event.id)) return;
  steps.seen.add(event.id);
  const step = stepOf(event);
  const last = steps.rows.at(-1);
  if (!step) return;
  if (last?.text === step.text && last.detail === step.detail) last.n++;
  else steps.rows = [...steps.rows, step].slice(-MOST);
}

const PLAIN = [
  'run_started',
  'finalizing_answer',
  'awaiting_approval',
  'awaiting_user_input',
  'delegation_planned',
  'run_completed',
  'run_failed',
  'run_error',
  'run_cancelled',
  'run_blocked',
  'tool_started',
  'tool_error',
];
const BAD = ['run_failed', 'run_error', 'run_blocked', 'tool_error', 'tool_blocked'];

function stepOf(event: RunEvent): Step | undefined {
  const { event_type: type, metadata, message, created_at } = event;
  const step = { detail: '', isBad: BAD.includes(type), at: serverMs(created_at), n: 1 };
  if (type === 'delegation_started') {
    const name = str(metadata.specialist_role);
    const detail = /^you are a focused sub-agent/i.test(message) ? '' : clip(message, 120);
    return name ? { ...step, text: t('tk_handing', { name }), detail } : undefined;
  }
  const told = type === 'tool_blocked' ? { ...event, event_type: 'tool_error' } : event;
  const text = PLAIN.includes(told.event_type) ? eventLabel(told) : '';
  if (!text) return undefined;
  return { ...step, text, detail: type === 'tool_started' ? detailOf(metadata.arg_detail) : '' };
}

/** The first of a tool's details, without its label, and with agents' names in place of their ids. */
function detailOf(detail: unknown): string {
  const [first = ''] = str(detail).split(' · ');
  const named = first.replace(/^[a-z_]{1,24}\s*:\s*/i, '').replace(/\bagt_[a-z\d]+/gi, (id) => {
    const agent = S.byId.get(id);
    return agent ? sayName(agent) : '';
  });
  return clip(named, 120);
}

function paintSteps() {
  const run = RS.stepsOpen ? shownRun() : undefined;
  const { rows, loaded, runId } = steps;
  const last = rows.at(-1);
  const signature = JSON.stringify([runId, rows.length, last?.text, last?.n, run?.here, loaded]);
  stepsEl.hidden = !run;
  if (!run || signature === shown) return;
  shown = signature;
  const isAtEnd = stepsEl.scrollHeight - stepsEl.scrollTop - stepsEl.clientHeight < 40;
  const goThere = () => convOpen(RS.agentId, run.convId, { steps: true });
  const agent = panelAgent();
  fill(
    stepsEl,
    !run.here &&
      h(
        'p.muted',
        forAgent(agent, t('wk_other')),
        ' ',
        run.convId && h('button.ghost', { type: 'button', onclick: goThere }, t('wk_goto')),
      ),
    !rows.length && h('p.muted', t(loaded ? 'wk_none' : 'c_loading')),
    rows.map(({ text, detail, isBad, at, n }) =>
      h(
        '.cv-step',
        { class: isBad && 'bad' },
        h('time', clockTime(at)),
        h(
          'span',
          forAgent(agent, text),
          n > 1 && h('small', ` ${t('wk_times', { n })}`),
          detail && h('small.detail', { dir: 'auto' }, detail),
        ),
      ),
    ),
  );
  if (isAtEnd) stepsEl.scrollTop = stepsEl.scrollHeight;
}
