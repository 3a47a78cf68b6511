/** Gets permission for a whole control session: from the owner's rules, or else by a card that asks the owner once. */
import { textOrJson } from '../../foundation/outside-values.ts';
import { decide } from '../../permissions/decision.ts';
import type { ControlSession } from '../../shared/records/action.ts';
import type { ApprovalView } from '../../shared/records/approval.ts';
import type { RememberOption } from '../../shared/records/permission.ts';
import { applyAnswer, askOwner } from '../approval-card.ts';
import type { OutboxAction } from '../outbox-action.ts';

/** `decision` is written to the activity log; `note` tells the agent why the session was refused. */
type SessionApproval =
  | { approved: true; minutes: number; decision: string }
  | { approved: false; note: string; cancelled?: true; expired?: true; code?: string };

type Asker = Pick<ControlSession, 'agent_id' | 'agent_name' | 'mode' | 'goal'>;

const limits = { usual: 5, least: 1, most: 20 };

const browserSessions: RememberOption = {
  id: 'browser_sessions',
  type: 'rule',
  rule: { effect: 'allow', kind: 'control_session', pattern: 'browser' },
};

export async function askSessionApproval(action: OutboxAction, asker: Asker): Promise<SessionApproval> {
  const minutes = minutesOf(action.payload.minutes);
  const approved = (decision: string) => ({ approved: true, minutes, decision }) as const;
  const refused = (note: string, more = {}) => ({ approved: false, note, ...more }) as const;
  // automated tests, which use a profile folder of their own, set these variables, because nobody could answer the card
  if (process.env['QV_DESKTOP_AUTOAPPROVE_CONTROL'] === '1' && process.env['QV_DESKTOP_USERDATA'])
    return approved('test hook');

  const { agent_id, agent_name, mode, goal } = asker;
  const request = { kind: 'control_session', agent_id, agent_name, session_mode: mode };
  const { decision, reason } = decide(request);
  if (decision === 'deny') return refused(`this computer's permission policy refused the session: ${reason}`);
  if (decision === 'allow') return approved(reason);

  const card: ApprovalView = {
    agent_id,
    agent_name,
    kind: 'control_session',
    conversation_id: action.conversation_id || textOrJson(action.payload.conversation_id),
    subject: goal,
    session_mode: mode,
    minutes,
    remember: mode === 'browser' ? [browserSessions] : [],
    allow_bypass: false,
    deny_pattern: mode,
  };
  const answer = await askOwner(card, action, request);
  switch (answer.choice) {
    case 'outdated':
      return askSessionApproval(action, asker);
    case 'withdrawn':
      return refused(
        'the run that asked for this session was stopped before the owner answered; the request was withdrawn and nothing was executed',
        { cancelled: true, code: 'run_stopped' },
      );
    case 'cancelled':
      return refused('the desktop app stopped before the owner answered; nobody declined the session', {
        cancelled: true,
        code: 'not_started',
      });
    case 'expired':
      return refused('the request expired before the owner answered; nothing was executed', {
        expired: true,
        code: 'expired_under_dialog',
      });
  }
  const isRemembered = applyAnswer(answer, card, request);
  if (answer.choice === 'deny') return refused('');
  return approved(isRemembered ? 'allowed (remembered)' : 'allowed once');
}

/** The control session's length in minutes, within the limits. May be a fraction. */
function minutesOf(asked: unknown): number {
  return Math.min(limits.most, Math.max(limits.least, Number(textOrJson(asked)) || limits.usual));
}
