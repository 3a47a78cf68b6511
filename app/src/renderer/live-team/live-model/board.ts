// Events by which the code that holds the page's data notifies the views, without importing any view.
import { listeners } from '../../shared/listeners.ts';
import { RM } from '../page/environment.ts';
import type { Mission, MissionDelegation, PassiveDelegation } from './mission-records.ts';
import type { NodeKey } from './store.ts';
import { S } from './store.ts';

export type Colour = '' | 'a' | 'r';

/** Tells that one card has to be repainted. */
export const nodeChanged = listeners<NodeKey>();
/** Tells that all cards have to be repainted. */
export const allChanged = listeners();
/** Tells that the arrangement of agents may have changed. */
export const layoutWanted = listeners();
/** Tells that the agents, their current activities or the work that they hand on were read again. */
export const dataArrived = listeners();
/** Tells that the state of the lines between cards may have changed. */
export const edgesChanged = listeners();
/** Tells whether the platform can be read: false after two failures in a row. */
export const connectionChanged = listeners<boolean>();

export const paintKey = (key: NodeKey) => nodeChanged.tell(key);
export const paintAll = () => allChanged.tell();

let layoutTimer: ReturnType<typeof setTimeout> | undefined;

export function layoutNow() {
  clearTimeout(layoutTimer);
  layoutTimer = undefined;
  if (S.ready) layoutWanted.tell();
}

/** Combines layout requests that come at almost the same time. */
export function scheduleLayout() {
  layoutTimer ??= setTimeout(layoutNow, 24);
}

/** Animations that only the map has. While another view is shown, these functions draw nothing. */
export interface Motion {
  /** Shows a command on its way from the owner to its agent. */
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

/** Turns the map's animations on; without an argument, off. */
export function showMotion(shown: Motion = still) {
  motion = shown;
}
