// How the model and the missions reach whatever is in view, without knowing it: they tell, and the views listen.
import { listeners } from '../../shared/listeners.ts';
import { RM } from '../page/environment.ts';
import type { Mission, MissionDelegation, PassiveDelegation } from './mission-records.ts';
import type { NodeKey } from './store.ts';
import { S } from './store.ts';

export type Colour = '' | 'a' | 'r';

/** One node looks different. */
export const nodeChanged = listeners<NodeKey>();
/** Any node may look different. */
export const allChanged = listeners();
/** Who stands where may have changed. */
export const layoutWanted = listeners();
/** After new agents, operations or delegations. */
export const dataArrived = listeners();
/** Edges may be lit differently. */
export const edgesChanged = listeners();
/** The reads of the platform succeed, or have failed twice in a row. */
export const connectionChanged = listeners<boolean>();

export const paintKey = (key: NodeKey) => nodeChanged.tell(key);
export const paintAll = () => allChanged.tell();

let layoutTimer: ReturnType<typeof setTimeout> | undefined;

export function layoutNow() {
  clearTimeout(layoutTimer);
  layoutTimer = undefined;
  if (S.ready) layoutWanted.tell();
}

/** Wishes of one moment are served together. */
export function scheduleLayout() {
  layoutTimer ??= setTimeout(layoutNow, 24);
}

/** What only the map shows. While another view is on, work goes on without it. */
export interface Motion {
  /** A command runs from the owner to its agent. */
  sendPulse(mission: Mission, arrived: () => void): void;
  pulseDel(delegation: MissionDelegation | PassiveDelegation, back: boolean, colour?: 'A' | 'R'): void;
  flash(key: NodeKey, colour: Colour): void;
  popChip(key: NodeKey, text: string, kind: '' | 'err' | 'amb'): void;
  followMission(mission: Mission): void;
}

const still: Motion = {
  sendPulse: (_mission, arrived) => void setTimeout(arrived, RM.on ? 0 : 10),
  pulseDel() {},
  flash() {},
  popChip() {},
  followMission() {},
};

export let motion = still;

/** The map, while it is in view. */
export function showMotion(shown: Motion = still) {
  motion = shown;
}
