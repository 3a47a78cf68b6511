/** Runs one step of a control session, with a time limit. */
import { textOrJson } from '../../foundation/outside-values.ts';
import { platformNow } from '../../platform/clock.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { browserStep } from './browser-step.ts';
import { Cancelled, withDeadline } from './cancellable.ts';
import { computerStep } from './computer-step.ts';
import { emitState, endSession, isOfAnother, liveSession } from './live-sessions.ts';

export async function runStep(action: OutboxAction): Promise<object> {
  const { payload } = action;
  const id = textOrJson(payload['session_id']);
  const session = liveSession(id);
  if (session && session.facts.expires_at <= platformNow()) void endSession(id, 'expired');
  if (!session || session !== liveSession(id) || isOfAnother(session, action))
    return { error: 'no_active_session', note: 'session missing, expired, or stopped by the owner' };

  const { facts, running } = session;
  const op = textOrJson(payload['op']);
  const step = new AbortController();
  running.add(step);
  facts.steps++;
  facts.last_op = op;
  emitState('step');
  try {
    const execute = facts.mode === 'computer' ? computerStep : browserStep;
    const label = `${facts.mode} step "${op || 'unknown'}"`;
    return await withDeadline(execute(session, payload, step.signal), label, step.signal);
  } catch (failure) {
    if (failure instanceof Cancelled) {
      const note = 'the session ended before this step finished; nothing further was executed';
      return { error: 'cancelled', cancelled: true, note };
    }
    step.abort(); // makes the rest of the step fail at its next pause
    throw failure;
  } finally {
    running.delete(step);
  }
}
