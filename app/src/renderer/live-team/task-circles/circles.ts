// Tasks shown as circles beside their agents. While the page follows a command (a "mission", see
// `missions/missions.ts`), the circle's state comes from there. For any other task `watch.ts` asks the platform about
// its run now and then.
import { listeners } from '../../shared/listeners.ts';
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import type { Mission } from '../live-model/mission-records.ts';
import { S } from '../live-model/store.ts';
import type { TaskSeed } from '../missions/missions.ts';
import { clip } from '../page/text.ts';
import { TW } from '../team-view/wall-state.ts';
import { ACTS } from '../writing/common-actions.ts';
import { sayText } from '../../../shared/message-files.ts';
import { taskIcon } from './task-icons.ts';

export type CircleState = 'send' | 'run' | 'approval' | 'input' | 'done' | 'failed' | 'blocked' | 'cancelled';

export interface Circle {
  id: string;
  agentId: string;
  /** The mission that follows the task's run. If missing, `watch.ts` polls the run. */
  mission?: Mission;
  label: string;
  icon: string;
  /** Distance from the centre of the agent's card, at full size. */
  dx: number;
  dy: number;
  /**
   * The arrangement of cards (`Shape`) in which the owner placed the circle. In other arrangements the circle avoids
   * the cards.
   */
  chosenIn: string;
  at: number;
  /** The task's state, used only if the circle has no `mission`; see `stateOf`. */
  state: CircleState;
  /** What the agent is doing for the task now. */
  tick: string;
  runId: string;
  convId: string;
  /** When the task ended; 0 before its end. */
  doneAt: number;
  /** True if the task is only played, not run by the platform: in the demo, or with a stored data file (`FIXTURE`). */
  local: boolean;
  /** The text for running the task again; empty if it isn't known completely. */
  request: string;
  heardAt: number;
  askedAt: number;
  newest: string;
  stopping?: boolean;
  /** Id of the message that runs the task again, set until the message is accepted. */
  again?: string;
}

const SWITCH = 'agentsLive.orbit';
export const MOST_CIRCLES = 24;
export const OVER: readonly string[] = ['done', 'failed', 'blocked', 'cancelled'];

/** Whether the owner has turned the circles on. */
export const ORB = { on: storedChoice(SWITCH) === '1' };
export const circles = new Map<string, Circle>();

/** Tells that the number or the places of circles have changed. */
export const circlesChanged = listeners();
/** Tells that a circle has to be redrawn. `isNews`: the circle has another run or another state. */
export const circleChanged = listeners<{ circle: Circle; isNews: boolean }>();
export const circleRemoved = listeners<Circle>();

export const storeSwitch = () => storeChoice(SWITCH, ORB.on ? '1' : '0');

const results: Record<string, CircleState> = { completed: 'done', stale: 'run' };
const isState = (state: string): state is CircleState =>
  ['approval', 'input', ...OVER].includes(state as CircleState);

export function stateOf({ mission, state }: Circle): CircleState {
  if (!mission) return state;
  const { finished, runState, runId, mode, result } = mission;
  if (!finished) {
    if (runState === 'approval' || runState === 'input') return runState;
    return runId || mode !== 'live' ? 'run' : 'send';
  }
  const ended = result?.state ?? 'completed';
  return results[ended] ?? (isState(ended) ? ended : 'done');
}

export const isOver = (circle: Circle) => OVER.includes(stateOf(circle));

const circleByMission = new WeakMap<Mission, Circle>();
/**
 * Missions whose run isn't known yet. They wait for their circle, since another message of the same conversation may
 * already have one.
 */
const waiting = new WeakSet<Mission>();

export const circleOf = (mission: Mission) => circleByMission.get(mission);

let made = 0;
const newId = () => `o${Date.now().toString(36)}${++made}`;

/** Gives a new command its circle, at once or when its run is known. */
export function adopt(mission: Mission, seed?: TaskSeed) {
  if (!ORB.on || !S.byId.has(mission.agentId) || S.hidden.has(mission.agentId)) return;
  if (seed || mission.mode !== 'live') make(mission, seed);
  else waiting.add(mission);
}

function make(mission: Mission, seed?: TaskSeed) {
  const { agentId, texts, hint, mode } = mission;
  const text = texts[0] ?? '';
  const action = ACTS.get(agentId)?.items.find(({ prompt }) => prompt === text);
  const words = clip(sayText(text), 60);
  const named = hint ?? action;
  const circle: Circle = {
    id: newId(),
    agentId,
    mission,
    label: seed?.label ?? named?.label ?? words,
    icon: seed?.icon ?? taskIcon(named ?? { label: words }),
    dx: seed?.dx ?? 0,
    dy: seed?.dy ?? 0,
    chosenIn: seed?.isChosen ? TW.shape : '',
    at: Date.now(),
    state: 'send',
    tick: '',
    runId: '',
    convId: '',
    doneAt: 0,
    local: mode !== 'live',
    request: text,
    heardAt: 0,
    askedAt: 0,
    newest: '',
  };
  circleByMission.set(mission, circle);
  circles.set(circle.id, circle);
  makeRoom();
  circlesChanged.tell();
  return circle;
}

/** Removes the oldest circles of tasks that are over, if there are too many. */
function makeRoom() {
  const over = [...circles.values()].filter(isOver).sort((one, other) => one.at - other.at);
  for (const old of over.slice(0, Math.max(0, circles.size - MOST_CIRCLES))) remove(old);
}

/** Uses the circle of the mission's conversation if there is one, else makes a new one. */
function join(mission: Mission) {
  waiting.delete(mission);
  if (!ORB.on) return;
  const same = [...circles.values()].find(
    (one) =>
      one.agentId === mission.agentId &&
      !one.local &&
      one.convId !== '' &&
      one.convId === mission.convId &&
      (one.mission?.finished ?? true),
  );
  if (!same) return void make(mission);
  if (same.mission) circleByMission.delete(same.mission);
  circleByMission.set(mission, same);
  Object.assign(same, { mission, doneAt: 0, tick: '', runId: mission.runId });
}

/** Gives circles to commands that run already when the owner turns the circles on. */
export function adoptRunning() {
  for (const mission of S.missions.values()) {
    if (mission.finished || circleOf(mission) || S.hidden.has(mission.agentId)) continue;
    if (mission.mode !== 'live') make(mission);
    else waiting.add(mission);
    follow(mission, '');
  }
}

/** Updates a mission's circle after a new event of its run. `line` describes the event. */
export function follow(mission: Mission, line: string) {
  if (waiting.has(mission) && mission.runId) join(mission);
  const circle = circleOf(mission);
  if (!circle || !circles.has(circle.id)) return;
  const { runId, state } = circle;
  if (line) circle.tick = line;
  if (mission.runId) Object.assign(circle, { runId: mission.runId, convId: mission.convId });
  const now = (circle.state = stateOf(circle));
  if (mission.finished) {
    if (isOver(circle)) circle.doneAt ||= Date.now();
    else if (mission.mode === 'live') {
      // the task waits for the owner, or has reported nothing for a while: from now on `watch.ts` polls its run
      circleByMission.delete(mission);
      Object.assign(circle, { mission: undefined, heardAt: Date.now() });
    }
  }
  circleChanged.tell({ circle, isNews: circle.runId !== runId || now !== state });
}

export function remove(circle: Circle) {
  if (!circles.delete(circle.id)) return;
  if (circle.mission) circleByMission.delete(circle.mission);
  circleRemoved.tell(circle);
}

/** Changes a circle's state. Called by `watch.ts`, and when the owner stops the task. */
export function setState(circle: Circle, state: CircleState, tick = '') {
  if (circle.state === state && circle.tick === tick) return;
  const isNews = circle.state !== state;
  Object.assign(circle, { state, tick, doneAt: OVER.includes(state) ? Date.now() : 0 });
  circleChanged.tell({ circle, isNews });
}
