// Work that an agent hands on to others during a command: which card shows it, what the card says, and how the result
// comes back.
import { edgesChanged, layoutNow, motion, scheduleLayout } from '../live-model/board.ts';
import { eventLabel, TERMINAL_EV } from '../live-model/event-lines.ts';
import { FINAL_DEL, type Mission, type MissionDelegation } from '../live-model/mission-records.ts';
import { requestDelsPoll } from '../live-model/polling.ts';
import { readEvents, type RunEvent } from '../live-model/records.ts';
import { liveOf, setLive } from '../live-model/statuses.ts';
import { agentKey, S } from '../live-model/store.ts';
import { RM } from '../page/environment.ts';
import { Live } from '../page/routes.ts';
import { clip, normName, shortName, str } from '../page/text.ts';
import { serverMs } from '../../shared/platform-time.ts';
import { toolName } from '../words/tool-names.ts';
import { t } from '../words/words.ts';
import { pendingDels, scheduleFollow, setMissionTicker, snippet } from './mission-tools.ts';

const WAIT_FOR_NAME = 1800;

export const goalTick = (goal: string) => (goal ? t('tk_on', { goal: clip(goal, 90) }) : t('tk_working'));
export const queuedTick = (goal: string) => clip(goal, 90) || t('s_queued');

/** Id of the agent with this name, preferably one that reports to `parentId`. Empty if there is none. */
export function matchMate(parentId: string, name: string): string {
  const namesakes = (S.names.get(normName(name)) ?? []).filter((id) => id !== parentId);
  return namesakes.find((id) => S.parentOf.get(id) === parentId) ?? namesakes[0] ?? '';
}

function delFromEvent(mission: Mission, event: RunEvent): MissionDelegation | undefined {
  const { delegation_id, execution_agent_id, specialist_role, child_run_id } = event.metadata;
  const id = str(delegation_id);
  if (!id) return undefined;
  const delegation = mission.dels.get(id) ?? newDelegation(mission, id);
  delegation.execId ||= str(execution_agent_id);
  delegation.name ||= str(specialist_role);
  delegation.childRunId ||= str(child_run_id);
  const tellsGoal = ['delegation_queued', 'delegation_started'].includes(event.event_type);
  // messages that begin with these words instruct the sub-agent and don't tell its goal
  if (tellsGoal && !/^you are a focused sub-agent/i.test(event.message)) delegation.goal ||= event.message;
  return delegation;
}

function newDelegation(mission: Mission, id: string): MissionDelegation {
  const delegation: MissionDelegation = {
    id,
    mission,
    parentId: mission.agentId,
    name: '',
    goal: '',
    execId: '',
    status: 'queued',
    t: Date.now(),
    materialized: false,
    targetId: '',
    key: '',
    eph: false,
    gone: false,
    doneAt: 0,
    childRunId: '',
    childCursor: '',
    childBusy: false,
    pulsed: false,
  };
  mission.dels.set(id, delegation);
  return delegation;
}

/** Decides which card shows the work: another agent's, or a new one for a sub-agent. */
export function resolveDel(delegation: MissionDelegation) {
  const { mission, parentId, execId } = delegation;
  if (delegation.materialized || delegation.gone) return;
  const row = S.delById.get(delegation.id);
  delegation.name ||= row?.name ?? '';
  delegation.goal ||= row?.goal ?? '';
  if (execId && execId !== parentId && S.byId.has(execId) && !S.hidden.has(execId))
    return materialize(delegation, execId);
  if (execId === parentId) return materialize(delegation);
  if (normName(delegation.name) === normName(S.byId.get(parentId)?.name)) {
    delegation.name = '';
    return materialize(delegation);
  }
  const mate = matchMate(parentId, delegation.name);
  if (mate) return materialize(delegation, mate);
  const mayStillBeNamed = !row && mission.mode === 'live' && Date.now() - delegation.t <= WAIT_FOR_NAME;
  if (!mayStillBeNamed) return materialize(delegation);
  requestDelsPoll();
  setTimeout(() => resolveDel(delegation), 700);
}

function materialize(delegation: MissionDelegation, targetId = '') {
  const { mission, status, goal } = delegation;
  const key = targetId ? agentKey(targetId) : `e:${delegation.id}`;
  Object.assign(delegation, { materialized: true, targetId, key, eph: !targetId });
  if (!FINAL_DEL.has(status)) {
    const runs = status === 'running';
    const look = {
      status: runs ? 'working' : 'queued',
      ticker: runs ? goalTick(goal) : queuedTick(goal),
    } as const;
    if (targetId) setLive(key, look);
    else S.live.set(key, { ...look, until: 0 }); // not painted now: `layoutNow` below creates the sub-agent's card
  }
  const name = shortName(S.byId.get(targetId)?.name);
  setMissionTicker(mission, targetId ? t('tk_handing', { name }) : t('tk_splitting'));
  layoutNow();
  scheduleFollow(mission);
  if (status === 'running' && !delegation.pulsed) {
    delegation.pulsed = true;
    setTimeout(() => motion.pulseDel(delegation, false), RM.on ? 0 : 580);
  }
}

export function onDelQueued(mission: Mission, event: RunEvent) {
  const delegation = delFromEvent(mission, event);
  if (delegation) resolveDel(delegation);
}

export function onDelStarted(mission: Mission, event: RunEvent) {
  const delegation = delFromEvent(mission, event);
  if (!delegation) return;
  if (delegation.status === 'queued' || delegation.status === 'input') delegation.status = 'running';
  resolveDel(delegation);
  if (delegation.materialized && delegation.status === 'running') {
    setLive(delegation.key, { status: 'working', ticker: goalTick(delegation.goal) });
    if (!delegation.pulsed) motion.pulseDel(delegation, false);
    delegation.pulsed = true;
  }
  updateWaiting(mission);
  edgesChanged.tell();
}

export function onDelDone(mission: Mission, event: RunEvent, state: 'done' | 'failed' | 'blocked') {
  const delegation = delFromEvent(mission, event);
  if (!delegation) return;
  const text = snippet(event.message);
  const delivered = text ? t('tk_delivered', { text }) : t('tk_delegDone');
  if (FINAL_DEL.has(delegation.status)) {
    // shows the result even if the work has already ended: the platform's list may report the end before the run's
    // event brings the result
    if (state === 'done' && text && S.live.has(delegation.key))
      setLive(delegation.key, { ticker: delivered });
    return;
  }
  delegation.status = state;
  delegation.doneAt = Date.now();
  mission.lastDelDoneAt = Math.max(mission.lastDelDoneAt, serverMs(event.created_at) || Date.now());
  resolveDel(delegation);
  if (!delegation.materialized) materialize(delegation);
  setLive(delegation.key, {
    status: state,
    ticker: state === 'done' ? delivered : t('tk_delegFail'),
    until: Date.now() + (delegation.eph ? 9000 : 7000),
  });
  setTimeout(() => motion.pulseDel(delegation, true, state === 'done' ? 'A' : 'R'), 60);
  // removes a sub-agent's card; any other agent keeps its card, but no longer counts as involved
  setTimeout(
    () => {
      delegation.gone = true;
      scheduleLayout();
    },
    delegation.eph ? 8600 : 9000,
  );
  updateWaiting(mission);
  edgesChanged.tell();
}

/** Updates the card of an agent that waits for handed-on work: the card says how many parts of the work are done. */
export function updateWaiting(mission: Mission) {
  const { dels, finished, runState, agentId } = mission;
  if (finished || !dels.size || runState !== 'pending') return;
  const pending = pendingDels(mission);
  const progress = t('tk_progress', { done: dels.size - pending, total: dels.size });
  setLive(
    agentKey(agentId),
    pending ? { status: 'waiting', ticker: progress } : { status: 'working', ticker: t('tk_reviewing') },
  );
}

/** Reads new events of the run in which another agent does the handed-on work. */
export async function pollChild(mission: Mission, delegation: MissionDelegation) {
  if (delegation.childBusy || !delegation.childRunId) return;
  delegation.childBusy = true;
  try {
    const { childRunId, childCursor } = delegation;
    const events = readEvents(await Live.events(mission.agentId, childRunId, childCursor));
    delegation.childCursor = events[0]?.id || childCursor;
    const isFirst = !childCursor;
    for (const event of (isFirst ? events.slice(0, 2) : events).reverse())
      applyChildEvent(delegation, event, !isFirst);
  } catch {
    // ignore a failure: the run that handed on the work reports the outcome, too
  } finally {
    delegation.childBusy = false;
  }
}

export function applyChildEvent(delegation: MissionDelegation, event: RunEvent, animate: boolean) {
  const { key, materialized, status, eph } = delegation;
  const { event_type, metadata, title } = event;
  if (!materialized || FINAL_DEL.has(status)) return;
  if (TERMINAL_EV.has(event_type) || event_type === 'run_pending') return;
  if (event_type === 'tool_started' && animate)
    motion.popChip(key, toolName(metadata.tool, title), eph ? 'amb' : '');
  const ticker = eventLabel(event);
  if (ticker && liveOf(key)?.ticker !== ticker) setLive(key, { ticker });
}
