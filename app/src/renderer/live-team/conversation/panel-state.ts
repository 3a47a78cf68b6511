// The open conversation of the panel, and the missions that belong to it.
import { listeners } from '../../shared/listeners.ts';
import type { Mission } from '../live-model/mission-records.ts';
import type { Fields } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { onTheWay } from '../writing/submit.ts';

export const RS = {
  /** Empty while the panel is closed. */
  agentId: '',
  /** Empty while it is unknown, and for a new one. */
  convId: '',
  /** The owner wants a new one: nothing is looked up. */
  fresh: false,
  msgs: [] as Fields[],
  active: undefined as { id: string; at: number } | undefined,
  loaded: false,
  failed: false,
  stopping: false,
  stepsOpen: false,
  /** Moved on by all that happens to the thread. A read only counts when nothing else did. */
  seq: 0,
};

/** The platform may know something new. */
export const readWanted = listeners();

export const panelAgent = () => S.byId.get(RS.agentId);

/** Undefined for another agent, another conversation, or none. */
export function whileHere() {
  const { agentId, convId } = RS;
  return () => RS.agentId === agentId && RS.convId === convId;
}

export function panelMissions(): Mission[] {
  const own = [...S.missions.values()].filter(({ agentId }) => agentId === RS.agentId);
  if (convLocal()) return own;
  if (RS.fresh) return [];
  return own.filter(({ convId }) => !convId || !RS.convId || convId === RS.convId);
}

export const panelWaiting = () => [...onTheWay].filter(({ agentId }) => agentId === RS.agentId);
