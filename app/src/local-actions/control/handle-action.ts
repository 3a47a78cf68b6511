/** Carries out the actions by which an agent starts, uses and ends its control of a browser or of the computer. */
import { textOrJson } from '../../foundation/outside-values.ts';
import { earlyEnds } from '../early-ends.ts';
import type { OutboxAction, Outcome } from '../outbox-action.ts';
import { wasStopped } from '../still-wanted.ts';
import { endSession } from './live-sessions.ts';
import { startSession } from './start-session.ts';
import { runStep } from './step.ts';

export async function handle(action: OutboxAction, signal: AbortSignal): Promise<Outcome> {
  if (action.kind !== 'control_end' && wasStopped(action)) return earlyEnds.runStoppedBeforeStart;
  return outcomeOf(await handleControlAction(action, signal));
}

function handleControlAction(action: OutboxAction, signal: AbortSignal): Promise<object> {
  signal.throwIfAborted();
  const { kind, payload } = action;
  switch (kind) {
    case 'control_session':
      return startSession(action, signal);
    case 'control_step':
      return runStep(action);
    case 'control_end':
      return endSession(textOrJson(payload.session_id), textOrJson(payload.reason), { tellServer: false });
    default:
      throw new Error(`unknown control kind: ${kind}`);
  }
}

/** Turns an answer into an outcome. A refused step counts as completed: the agent reads the refusal and goes on. */
function outcomeOf(answer: object): Outcome {
  const result = answer as Record<string, unknown>;
  const note = textOrJson(result['note']);
  if (result['cancelled']) return { status: 'cancelled', result, error: note };
  if (result['expired']) return { status: 'expired', result, error: note };
  if (result['approved'] === false && !result['error'])
    return { status: 'denied', result: null, error: note || 'the owner declined the session' };
  if (result['approved'] === false || result['error'] === 'no_active_session')
    return { status: 'failed', result, error: note || textOrJson(result['error']) };
  return { status: 'completed', result, error: '' };
}
