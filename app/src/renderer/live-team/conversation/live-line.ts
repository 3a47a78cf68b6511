// The line about the agent's current work in the open conversation, with the button to stop it.
import { h, fill } from '../../shared/h.ts';
import { hoursMinutesSeconds } from '../../shared/platform-time.ts';
import { forAgent } from '../live-model/agent-words.ts';
import { passiveTicker } from '../live-model/event-lines.ts';
import { fieldsOf } from '../live-model/records.ts';
import { isWorkingSt } from '../live-model/status-names.ts';
import { liveOf, statusOf } from '../live-model/statuses.ts';
import { agentKey } from '../live-model/store.ts';
import { stopped } from '../missions/missions.ts';
import { convLocal } from '../page/environment.ts';
import { failureWords } from '../page/platform-access.ts';
import { Live } from '../page/routes.ts';
import { shortName } from '../page/text.ts';
import { toast } from '../page/toasts.ts';
import { t } from '../words/words.ts';
import { panelAgent, panelMissions, panelWaiting, readWanted, RS } from './panel-state.ts';
import { loadSteps, shownRun } from './steps.ts';
import { currentRows } from './thread.ts';

interface LiveState {
  kind: '' | 'ask' | 'bad' | 'quiet';
  text: string;
  /** Id of the run that "Stop" cancels; empty if there is none. */
  stop: string;
}

const text = h('span.cv-live-text');
const clock = h('time');
const stepsButton = h('button.ghost.tiny-btn', { type: 'button' });
const stopButton = h('button.tiny-btn', { type: 'button' });
export const liveEl = h(
  '.cv-live',
  { role: 'status', hidden: true },
  h('span.dot'),
  text,
  clock,
  stepsButton,
  stopButton,
);

export function buildLiveLine() {
  fill(stepsButton, t('wk_steps'));
  stepsButton.onclick = () => {
    RS.stepsOpen = !RS.stepsOpen;
    paintLive();
    void loadSteps();
  };
  stopButton.onclick = stop;
}

function liveState(): LiveState | undefined {
  const agent = panelAgent();
  if (!agent) return undefined;
  const quiet = (words: string): LiveState => ({ kind: 'quiet', text: words, stop: '' });
  if (panelWaiting().length) return { kind: '', text: t('c_sending'), stop: '' };
  if (RS.fresh) return undefined;
  const missions = panelMissions();
  const running = missions.findLast(({ finished }) => !finished);
  const key = agentKey(agent.id);
  const isAtWork = isWorkingSt(statusOf(key));
  if (RS.active || running) {
    const line = liveOf(key)?.ticker || (isAtWork ? passiveTicker(agent) : t('tk_working'));
    return { kind: '', text: forAgent(agent, line), stop: RS.active?.id || running?.runId || '' };
  }
  const last = currentRows().findLast(({ progress }) => !progress);
  const ended = missions.at(-1)?.result?.state;
  if (ended === 'input' && last?.kind !== 'me')
    return { kind: 'ask', text: t('c_needs', { name: shortName(agent.name) }), stop: '' };
  if (last?.kind === 'me' && (RS.loaded || convLocal())) {
    if (ended === 'failed' || ended === 'blocked') return { kind: 'bad', text: t('c_error'), stop: '' };
    return quiet(t(ended === 'cancelled' ? 'c_stopped' : 'c_noAnswer'));
  }
  if (!isAtWork) return undefined;
  const stop = RS.stepsOpen ? (shownRun()?.id ?? '') : '';
  return { kind: '', text: forAgent(agent, passiveTicker(agent)), stop };
}

let shown = '';

/** Redraws the line. Also called every second, to update the clock. */
export function paintLive() {
  const state = liveState();
  const run = shownRun();
  const time = state && run ? hoursMinutesSeconds(Date.now() - run.at) : '';
  if (clock.textContent !== time) clock.textContent = time;
  const signature = JSON.stringify([state, RS.stopping, Boolean(run), RS.stepsOpen]);
  if (signature === shown) return;
  shown = signature;
  liveEl.hidden = !state;
  if (!state) return;
  liveEl.className = `cv-live ${state.kind}`;
  text.textContent = text.title = state.text;
  stepsButton.hidden = !run;
  stepsButton.ariaExpanded = String(RS.stepsOpen);
  stopButton.hidden = !state.stop;
  stopButton.disabled = RS.stopping;
  stopButton.textContent = t(RS.stopping ? 'c_stopping' : 'c_stop');
}

async function stop() {
  const runId = liveState()?.stop;
  const { agentId } = RS;
  if (!runId || RS.stopping) return;
  const own = panelMissions().filter((mission) => !mission.finished && mission.runId === runId);
  RS.stopping = true;
  paintLive();
  try {
    const answer = await Live.stop(agentId, runId);
    if (answer !== undefined && fieldsOf(answer).cancelled !== false) {
      if (RS.active?.id === runId) RS.active = undefined;
      own.forEach(stopped);
    }
  } catch (failure) {
    const detail = failureWords(failure, t('network'));
    if (detail) toast(t('c_stopFail', { detail }));
  }
  RS.stopping = false;
  paintLive();
  readWanted.tell();
}
