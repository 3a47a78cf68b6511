// A mission is a command that the owner gave from this page, followed until its answer is there. Meanwhile the agent's
// card shows each step. The page itself decides when the command is over.
import { listeners } from '../../shared/listeners.ts';
import { serverMs } from '../../shared/platform-time.ts';
import { layoutNow, motion, paintKey, scheduleLayout, type Colour } from '../live-model/board.ts';
import { eventLabel } from '../live-model/event-lines.ts';
import { FINAL_DEL, type Mission, type MissionResult, type RunState } from '../live-model/mission-records.ts';
import { schedAgents, watchAgents } from '../live-model/polling.ts';
import { isAnswer, listIn, readEvents, type RunEvent } from '../live-model/records.ts';
import { setLive } from '../live-model/statuses.ts';
import { mapDelStatus, type Status } from '../live-model/status-names.ts';
import { agentKey, S } from '../live-model/store.ts';
import { RM } from '../page/environment.ts';
import { HttpError } from '../page/platform-access.ts';
import { Live } from '../page/routes.ts';
import { str } from '../page/text.ts';
import { toolName } from '../words/tool-names.ts';
import { t, type CanvasWord } from '../words/words.ts';
import { onDelDone, onDelQueued, onDelStarted, pollChild, resolveDel, updateWaiting } from './delegations.ts';
import { pendingDels, scheduleFollow, setMissionTicker } from './mission-tools.ts';

/** A task that the owner has started by dragging from an agent's card: its label, icon and distance from the card. */
export interface TaskSeed {
  label: string;
  icon: string;
  dx: number;
  dy: number;
  /** True if the owner has chosen where the circle that shows the task is, false if the page has found the place. */
  isChosen: boolean;
}

export interface MissionOptions {
  seed?: TaskSeed;
  /** The ready action (a prepared task) that the owner chose, if the command came from one. */
  hint?: Mission['hint'];
}

export const missionStarted = listeners<{ mission: Mission; options: MissionOptions }>();
/** Tells that an event of the mission's run was processed; `line` is empty if the event has no text. */
export const missionMoved = listeners<{ mission: Mission; line: string }>();
export const missionFinished = listeners<Mission>();
export const missionDropped = listeners<Mission>();
/** Tells that the mission has a newer answer, or that the agent has confirmed what it understood. */
export const missionAnswered = listeners<Mission>();

const PERIOD = 1500;
const SILENCE = 6 * 60_000;
const WATCH = 90_000;
const ANSWER_TRIES = 8;
const REVIEW_ALONE = 60_000;
const REVIEW_OF_TEAM = 150_000;

let MSEQ = 0;
const nextNumber = () => ++MSEQ;

export function newMission(
  agentId: string,
  text: string,
  mode: Mission['mode'],
  options: MissionOptions = {},
): Mission {
  const now = Date.now();
  const mission: Mission = {
    id: `m${nextNumber()}`,
    at: now,
    agentId,
    texts: [text],
    mode,
    runState: 'running',
    runId: '',
    convId: '',
    userAt: 0,
    cursor: '',
    seen: new Set(),
    queue: [],
    pumping: false,
    dels: new Map(),
    lastEv: now,
    finished: false,
    needMsgs: false,
    msgBusy: false,
    answerTries: 0,
    reviewSince: 0,
    lastDelDoneAt: 0,
    watchUntil: 0,
    ownerPulse: true,
    hint: options.hint,
  };
  S.missions.set(mission.id, mission);
  S.lastMission.set(agentId, mission);
  missionStarted.tell({ mission, options });
  if (S.hidden.has(agentId) && mode === 'live') schedAgents(4000);
  setLive(agentKey(agentId), { status: 'working', ticker: t('tk_sending') });
  paintKey('owner');
  layoutNow();
  scheduleFollow(mission, 40);
  setTimeout(() => sendPulse(mission), RM.on ? 0 : 560);
  return mission;
}

function sendPulse(mission: Mission) {
  motion.sendPulse(mission, () => {
    if (!mission.ownerPulse) return;
    mission.ownerPulse = false;
    paintKey('owner');
  });
}

const othersOf = (mission: Mission) =>
  [...S.missions.values()].some((one) => one !== mission && one.agentId === mission.agentId && !one.finished);

export function dropMission(mission: Mission, failed: boolean) {
  const { agentId } = mission;
  S.missions.delete(mission.id);
  clearTimeout(mission.pollT);
  clearTimeout(mission.followT);
  if (S.lastMission.get(agentId) === mission) {
    const earlier = [...S.missions.values()].findLast((one) => one.agentId === agentId);
    if (earlier) S.lastMission.set(agentId, earlier);
    else S.lastMission.delete(agentId);
  }
  missionDropped.tell(mission);
  if (failed) {
    if (!othersOf(mission)) S.live.delete(agentKey(agentId));
    paintKey(agentKey(agentId));
    motion.flash(agentKey(agentId), 'r');
  }
  mission.ownerPulse = false;
  paintKey('owner');
  scheduleLayout();
}

/** Updates handed-on work from the platform's list of delegations, which may be newer than the events of the runs. */
export function syncMissionDels() {
  for (const mission of S.missions.values()) {
    if (mission.mode !== 'live') continue;
    for (const delegation of mission.dels.values()) syncDelegation(mission, delegation.id);
    if (!mission.finished) decideFinish(mission);
  }
}

function syncDelegation(mission: Mission, id: string) {
  const row = S.delById.get(id);
  const delegation = mission.dels.get(id);
  if (!row || !delegation) return;
  resolveDel(delegation);
  const listed = mapDelStatus(row.status);
  const { status, key } = delegation;
  const told = (event_type: string): RunEvent => ({
    id: `syn_${event_type}_${id}`,
    event_type,
    title: '',
    message: '',
    created_at: new Date(row.finished || Date.now()).toISOString(),
    metadata: { delegation_id: id },
  });
  if (FINAL_DEL.has(status)) return;
  if (listed === 'running' && status !== 'running') onDelStarted(mission, told('delegation_started'));
  else if (listed === 'done') onDelDone(mission, told('delegation_completed'), 'done');
  else if (listed === 'failed' || listed === 'blocked') onDelDone(mission, told('delegation_error'), listed);
  else if (listed === 'input' && status !== 'input') {
    delegation.status = 'input';
    if (key) setLive(key, { status: 'input', ticker: t('tk_input') });
  }
}

/** Schedules the mission's next poll. If one is scheduled already, the new one replaces it. */
export function pollMission(mission: Mission, ms = PERIOD) {
  clearTimeout(mission.pollT);
  mission.pollT = setTimeout(() => void pollMissionNow(mission), ms);
}

export const isFollowed = (mission: Mission) =>
  mission.mode === 'live' && (!mission.finished || mission.watchUntil > Date.now());

async function pollMissionNow(mission: Mission) {
  delete mission.pollT;
  const goesOn = () => !document.hidden && S.missions.has(mission.id) && isFollowed(mission);
  if (!goesOn()) return;
  const { agentId, runId } = mission;
  if (!mission.finished && runId) {
    try {
      const events = readEvents(await Live.events(agentId, runId, mission.cursor));
      mission.cursor = events[0]?.id || mission.cursor;
      ingest(mission, events.reverse());
    } catch (failure) {
      if (failure instanceof HttpError && failure.status === 401) return;
    }
  }
  if (!mission.finished) {
    const atWork = [...mission.dels.values()].filter(
      ({ status, childRunId }) => status === 'running' && childRunId,
    );
    for (const delegation of atWork.slice(0, 4)) void pollChild(mission, delegation);
  }
  if (mission.needMsgs || mission.reviewSince || mission.watchUntil) await fetchMessages(mission);
  if (!mission.finished && Date.now() - mission.lastEv > SILENCE) finish(mission, 'stale');
  if (goesOn()) pollMission(mission, mission.runState === 'pending' ? 2000 : PERIOD);
}

async function fetchMessages(mission: Mission) {
  const { mode, convId, agentId } = mission;
  if (mode !== 'live' || !convId || mission.msgBusy) return;
  mission.msgBusy = true;
  try {
    onMessages(mission, listIn(await Live.messages(agentId, convId), 'messages'));
  } catch {
    // the next poll reads the messages again
  } finally {
    mission.msgBusy = false;
  }
}

function soonMessages(mission: Mission) {
  if (mission.mode === 'live') setTimeout(() => !document.hidden && void fetchMessages(mission), 260);
}

/** Takes the agent's newest message since the owner's command as the answer to this command. */
export function onMessages(mission: Mission, messages: Record<string, unknown>[]) {
  const since = mission.userAt && mission.userAt - 2000;
  const newest = messages.findLast(
    (message) => isAnswer(message) && serverMs(message.created_at as string) >= since,
  );
  mission.needMsgs = false;
  if (newest && (!mission.answer || str(newest.id) !== mission.answer.id)) {
    const now = Date.now();
    mission.answer = {
      id: str(newest.id) || `a${now}`,
      content: str(newest.content),
      at: serverMs(newest.created_at as string),
      localAt: now,
    };
    if (mission.finished) paintKey(agentKey(mission.agentId));
    missionAnswered.tell(mission);
  }
  decideFinish(mission);
}

/** Takes the events of a run, oldest first, and skips known events. */
export function ingest(mission: Mission, events: RunEvent[]) {
  for (const event of events) {
    const { id, event_type, created_at, title, metadata } = event;
    const key = id || [event_type, created_at, title, str(metadata.delegation_id)].join('|');
    if (mission.seen.has(key)) continue;
    mission.seen.add(key);
    mission.queue.push(event);
  }
  if (!mission.pumping) pump(mission);
}

/** Shows the mission's waiting events one after the other, so that the owner can follow them. */
function pump(mission: Mission) {
  mission.pumping = false;
  for (let event; (event = mission.queue.shift());) {
    const left = mission.queue.length;
    if (!applyEvent(mission, event) || !left || RM.on) continue;
    mission.pumping = true;
    setTimeout(() => pump(mission), left <= 5 ? 330 : left <= 14 ? 150 : 45);
    return;
  }
}

const runStates: Record<string, RunState> = {
  run_pending: 'pending',
  awaiting_approval: 'approval',
  awaiting_user_input: 'input',
  run_completed: 'completed',
  run_failed: 'failed',
  run_error: 'failed',
  run_blocked: 'blocked',
  run_cancelled: 'cancelled',
};

/** Shows an event of the mission's run. Returns whether the owner sees any change. */
function applyEvent(mission: Mission, event: RunEvent): boolean {
  if (mission.finished && !isFollowed(mission)) return false;
  const { event_type, metadata, title } = event;
  const line = eventLabel(event);
  const key = agentKey(mission.agentId);
  let isVisible = line !== '';
  mission.lastEv = Date.now();

  const runState = runStates[event_type];
  if (runState) {
    mission.runState = runState;
    mission.needMsgs = true;
    if (runState === 'pending') updateWaiting(mission);
    if (runState === 'completed') setMissionTicker(mission, line);
    soonMessages(mission);
  } else if (/^delegation_(batch_)?review_queued$/.test(event_type)) {
    if (!mission.finished) setLive(key, { status: 'working', ticker: line });
    mission.needMsgs = true;
  } else if (event_type.startsWith('delegation_') && metadata.delegation_id) {
    isVisible = true;
    handOn(mission, event);
  } else if (event_type === 'tool_started' || event_type === 'tool_error') {
    motion.popChip(key, toolName(metadata.tool, title), event_type === 'tool_error' ? 'err' : '');
    setMissionTicker(mission, line);
  } else {
    setMissionTicker(mission, line);
    if (['final_answer_ready', 'assistant_message_persisted'].includes(event_type)) {
      mission.needMsgs = true;
      soonMessages(mission);
    }
  }
  missionMoved.tell({ mission, line });
  if (mission.mode === 'live' || mission.runState !== 'running') decideFinish(mission);
  return isVisible;
}

function handOn(mission: Mission, event: RunEvent) {
  switch (event.event_type) {
    case 'delegation_queued':
      return onDelQueued(mission, event);
    case 'delegation_started':
      return onDelStarted(mission, event);
    case 'delegation_completed':
      return onDelDone(mission, event, 'done');
    case 'delegation_error':
      return onDelDone(mission, event, 'failed');
    case 'delegation_blocked':
      return onDelDone(mission, event, 'blocked');
    default:
      return setMissionTicker(mission, eventLabel(event));
  }
}

function decideFinish(mission: Mission) {
  const { runState, answer, mode } = mission;
  if (mission.finished || runState === 'running') return;
  if (runState === 'approval' || runState === 'input') return finish(mission, runState);
  const pending = pendingDels(mission);
  if (runState === 'pending') return pending ? keepInterim(mission) : review(mission);

  const mayGoOn = runState === 'completed' && pending > 0 && Date.now() - mission.lastEv < 20_000;
  if (!mayGoOn && (answer || mode !== 'live' || ++mission.answerTries > ANSWER_TRIES))
    return finish(mission, runState);
  mission.needMsgs = true;
  if (!mayGoOn) pollMission(mission, 700);
}

function keepInterim(mission: Mission) {
  if (!mission.answer || mission.interim) return;
  mission.interim = mission.answer;
  paintKey(agentKey(mission.agentId));
}

/** Handles a mission when no handed-on work is left to wait for: the agent combines the results into one answer. */
function review(mission: Mission) {
  const { answer, dels, lastDelDoneAt, agentId } = mission;
  if (!mission.reviewSince) {
    mission.reviewSince = Date.now();
    setLive(agentKey(agentId), { status: 'working', ticker: t('tk_reviewing') });
  }
  const isAlone = dels.size === 0;
  const lasts = Date.now() - mission.reviewSince;
  if (answer && (isAlone || answer.at > lastDelDoneAt))
    return finish(mission, 'completed', { watch: isAlone });
  if (lasts > (isAlone ? REVIEW_ALONE : REVIEW_OF_TEAM)) return finish(mission, 'completed');
  mission.needMsgs = true;
}

/** How each result looks on the agent's card. */
export const endings: Record<MissionResult, { status: Status; ticker: CanvasWord; colour: Colour }> = {
  completed: { status: 'done', ticker: 'tk_answer', colour: '' },
  approval: { status: 'approval', ticker: 'tk_approval', colour: 'a' },
  input: { status: 'input', ticker: 'tk_input', colour: 'a' },
  failed: { status: 'failed', ticker: 'tk_failed', colour: 'r' },
  blocked: { status: 'blocked', ticker: 'tk_blocked', colour: 'r' },
  cancelled: { status: 'idle', ticker: 'tk_cancelled', colour: 'a' },
  stale: { status: 'working', ticker: 'r_running', colour: 'a' },
};

/** Call when the owner has stopped the run. Its conversation is read once more for an answer. */
export function stopped(mission: Mission) {
  Object.assign(mission, { runState: 'cancelled', needMsgs: true, answerTries: ANSWER_TRIES - 1 });
  decideFinish(mission);
}

export function finish(mission: Mission, state: MissionResult, { watch = false } = {}) {
  if (mission.finished) return;
  const key = agentKey(mission.agentId);
  const { status, ticker, colour } = endings[state];
  mission.finished = true;
  mission.result = { state };
  if (watch && mission.mode === 'live') mission.watchUntil = Date.now() + WATCH;
  mission.answer ??= mission.interim;
  if (!othersOf(mission)) {
    setLive(key, { status, ticker: t(ticker), until: Date.now() + (state === 'completed' ? 9000 : 16_000) });
  }
  motion.flash(key, colour);
  mission.ownerPulse = false;
  paintKey('owner');
  paintKey(key);
  scheduleLayout();
  if (S.hidden.has(mission.agentId) && mission.mode === 'live') {
    watchAgents();
    schedAgents(0);
  }
  missionFinished.tell(mission);
}
