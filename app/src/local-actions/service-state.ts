/** The state of the action service. It outlives the service's stop, so that the last failure can still be read. */
import type { ActionPhase, ActionServiceState } from '../shared/records/action.ts';
import { raise } from './action-events.ts';

const state: ActionServiceState = {
  phase: 'idle',
  device_id: '',
  last_poll_at: 0,
  last_error: '',
  revoked: false,
  session_expired: false,
  actions_done: 0,
};

type Facts = Partial<Omit<ActionServiceState, 'phase'>>;

export function currentState(): ActionServiceState {
  return { ...state };
}

/** Updates facts about the service. The window gets these facts only when the phase changes next. */
export function noteFacts(facts: Facts) {
  Object.assign(state, facts);
}

export function setPhase(phase: ActionPhase, facts: Facts = {}) {
  Object.assign(state, facts, { phase });
  raise('actions:state', currentState());
}

export function countActionDone() {
  state.actions_done++;
}
