/** The outcomes of actions that end without an effect. Each has its own code for the agent. */
import type { CancelReason } from '../shared/records/approval.ts';
import type { Outcome } from './outbox-action.ts';

const end = (status: Outcome['status'], code: string, error: string): Outcome => ({
  status,
  result: { code },
  error,
});

export const earlyEnds = {
  stoppedBeforeStart: end('cancelled', 'not_started', 'the app stopped before this action started'),
  stoppedUnderCard: end('cancelled', 'not_started', 'the app stopped while awaiting approval'),
  stoppedBeforeEffect: end('cancelled', 'not_started', 'the app stopped before execution'),
  cardDropped: (reason: CancelReason) =>
    end(
      'cancelled',
      reason,
      'the desktop app stopped before the owner answered; nothing was executed and nobody declined it',
    ),

  expiredBeforeStart: end(
    'expired',
    'expired_before_start',
    'the request expired before this machine could start it; nothing was executed',
  ),
  expiredUnderCard: end(
    'expired',
    'expired_under_dialog',
    'the request expired while waiting for the owner; nothing was executed',
  ),

  runStoppedUnderCard: end(
    'cancelled',
    'run_stopped',
    'the run that asked for this was stopped before the owner answered; the request was withdrawn and nothing was executed',
  ),
  runStoppedBeforeStart: end(
    'cancelled',
    'run_stopped',
    'the run that asked for this was stopped before it could start; nothing was executed',
  ),

  /** For an action that had already ended here when the platform sent it again. */
  doneBefore: (status: Outcome['status']) =>
    end(
      status,
      'already_done',
      status === 'completed'
        ? ''
        : 'this action had already ended on this computer; it was not started a second time',
    ),

  unsupported: (kind: string) =>
    end(
      'failed',
      'unsupported_kind',
      `this desktop app build does not support "${kind}"; update the desktop app`,
    ),
  refusedByPolicy: (reason: string): Outcome => ({
    status: 'denied',
    result: { code: 'policy_denied', reason },
    error: `this computer's permission policy refused it: ${reason}`,
  }),
  declined: { status: 'denied', result: null, error: 'the owner declined' } satisfies Outcome,
};
