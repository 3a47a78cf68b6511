// The open conversation of the panel, and the owner's commands ("missions") that belong to it.
import { listeners } from '../../shared/listeners.ts';
import type { Mission } from '../live-model/mission-records.ts';
import type { Fields } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { onTheWay } from '../writing/submit.ts';

/** The conversation that the panel shows. */
export const RS = {
  /** Id of the panel's agent; empty while the panel is closed. */
  agentId: '',
  /** Id of the conversation; empty for a new one, and while the agent's last conversation is being looked up. */
  convId: '',
  /** True if the owner wants a new conversation, so that no earlier one is looked up. */
  fresh: false,
  msgs: [] as Fields[],
  active: undefined as { id: string; at: number } | undefined,
  loaded: false,
  failed: false,
  stopping: false,
  stepsOpen: false,
};

/** Tells that the platform may have news, so that the conversation should be read again. */
export const readWanted = listeners();

export const panelAgent = () => S.byId.get(RS.agentId);

/** Returns a check that is true until the panel shows another conversation. */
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

export const panelWaiting = () =>
  [...onTheWay].filter(({ agentId, isLeft }) => agentId === RS.agentId && !isLeft);
