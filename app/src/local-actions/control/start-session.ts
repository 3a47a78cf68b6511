/**
 * Starts a control session: asks the owner once, then lets the agent take steps until the time is up, each checked
 * against the latest snapshot. The agent works in a browser window of its own, or with the owner's mouse and keyboard
 * through the input helper, a separate process. Its input goes only to the window that the agent knows to be in front
 * (`guarded-input.ts`). `live-sessions.ts` ends sessions.
 */
import { textOrJson } from '../../foundation/outside-values.ts';
import { record } from '../../owner-files/activity-log.ts';
import { beforeControl } from '../../owner-files/before-step.ts';
import { platformNow } from '../../platform/clock.ts';
import { MINUTE_MS } from '../../shared/durations.ts';
import { recordPendingStop } from '../journal.ts';
import { originOf, type OutboxAction } from '../outbox-action.ts';
import { acquire, ownerOf } from '../resource-locks.ts';
import { createControlBrowser } from './control-browser.ts';
import { resetInputHelper } from './input-helper.ts';
import {
  addSession,
  emitState,
  endSession,
  isOfAnother,
  liveSession,
  sessionRow,
  withdrawSession,
  type LiveSession,
} from './live-sessions.ts';
import { askSessionApproval } from './session-approval.ts';

type SessionStartResult =
  | { approved: true; minutes: number; session_id: string; mode: 'browser' | 'computer' }
  | { approved: true; minutes: number; already_active: true }
  | { approved: false; error: string; note: string; busy_session_id?: string }
  | { approved: false; note: string; cancelled?: true; expired?: true; code?: string };

export async function startSession(action: OutboxAction, signal: AbortSignal): Promise<SessionStartResult> {
  const { payload } = action;
  const id = textOrJson(payload.session_id);
  if (!id)
    return { approved: false, error: 'missing_session_id', note: 'control_session without a session_id' };
  const live = liveSession(id);
  if (live && isOfAnother(live, action))
    return { approved: false, error: 'no_active_session', note: 'this session belongs to another agent' };
  if (live) {
    const minutes = Math.max(1, Math.round((live.facts.expires_at - platformNow()) / MINUTE_MS));
    return { approved: true, minutes, already_active: true };
  }

  const mode = payload.mode === 'computer' ? 'computer' : 'browser';
  const holder = mode === 'computer' ? ownerOf('computer') : '';
  if (holder && holder !== id)
    return busy(holder, `${drivenBy(holder)}; wait for it to end or ask the owner to stop it`);

  // the action's own agent comes first: an agent writes the payload, and could name another one to get its permissions
  const asker = {
    agent_id: action.agent_id || textOrJson(payload.agent_id),
    agent_name: action.agent_name || textOrJson(payload.agent_name),
    mode,
    goal: textOrJson(payload.goal),
  } as const;
  const approval = await askSessionApproval(action, asker);
  const endWatch = approval.approved && mode === 'computer' ? await saveWork(action) : () => {};
  if (signal.aborted) {
    endWatch();
    const note = 'the app stopped before the control session started';
    return { approved: false, note, cancelled: true, code: 'not_started' };
  }
  if (!approval.approved) return approval;
  const { minutes, decision } = approval;

  if (mode === 'computer') {
    const { ok, owner } = acquire('computer', id);
    if (!ok) {
      endWatch();
      return busy(owner, `session ${owner} took the keyboard and mouse while the dialog was open`);
    }
  }
  const now = platformNow();
  const session: LiveSession = {
    facts: {
      id,
      ...asker,
      expires_at: now + minutes * MINUTE_MS,
      started_at: now,
      steps: 0,
      last_op: '',
      last_snapshot_id: '',
    },
    running: new Set(),
    letGo() {
      if (mode === 'computer') resetInputHelper('session ended');
      endWatch();
    },
  };
  addSession(session);
  try {
    recordPendingStop(id, 'app_restarted'); // if the app crashes, its next start reports this end
    const expire = () => liveSession(id) === session && void endSession(id, 'expired');
    session.expiry = setTimeout(expire, minutes * MINUTE_MS + 500).unref();
    if (mode === 'browser') createControlBrowser(session);
  } catch (failure) {
    withdrawSession(session);
    throw failure;
  }
  void record({
    ...sessionRow(session.facts),
    decision: 'ask',
    decided_by: decision,
    answer: decision,
    status: 'started',
  });
  emitState('session_started');
  return { approved: true, minutes, session_id: id, mode };
}

/** Saves the work folders, in which the agent may change anything. Returns a function that ends watching them. */
async function saveWork(action: OutboxAction) {
  const end = await beforeControl(originOf(action)).catch((failure: Error) =>
    console.error(`the work folders were not saved: ${failure.message}`),
  );
  return () => void end?.().catch(console.error);
}

function busy(busy_session_id: string, note: string) {
  return { approved: false, error: 'computer_busy', note, busy_session_id } as const;
}

function drivenBy(holder: string): string {
  const name = liveSession(holder)?.facts.agent_name;
  return `the keyboard and mouse are already driven by session ${holder}${name ? ` (agent "${name}")` : ''}`;
}
