// The open conversation of the panel, and the owner's commands ("missions") that belong to it.
import { listeners } from '../../shared/listeners.ts';
import type { Conversation, Mission } from '../live-model/mission-records.ts';
import type { Fields } from '../live-model/records.ts';
import { S } from '../live-model/store.ts';
import { convLocal } from '../page/environment.ts';
import { onTheWay } from '../writing/submit.ts';

/** The conversation that the panel shows. */
export const RS = {
  /** Id of the panel's agent; empty while the panel is closed. */
  agentId: '',
  conversation: { id: '', isNew: false } as Conversation,
  get convId() {
    return this.conversation.id;
  },
  get fresh() {
    return this.conversation.isNew;
  },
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

/** Whether the panel shows this conversation. Two new ones have no ids yet, so the objects are compared. */
export const isShown = (agentId: string, conversation: Conversation) =>
  agentId === RS.agentId &&
  (convLocal() || conversation === RS.conversation || (RS.convId !== '' && conversation.id === RS.convId));

export const panelWaiting = () =>
  [...onTheWay].filter(({ agentId, conversation }) => isShown(agentId, conversation));
