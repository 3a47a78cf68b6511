/** Builds the card that asks the owner about an action, and saves the owner's lasting choices in the policy. */
import { policyChanged } from '../foundation/event-hub.ts';
import { serverOf } from '../foundation/network-path.ts';
import { writtenForm } from '../foundation/real-path.ts';
import { decide } from '../permissions/decision.ts';
import { allowForHours, confirmStart } from '../permissions/policy-changes.ts';
import {
  alwaysAsks,
  refusalPattern,
  refusedKind,
  refuseForGood,
  remember,
  rememberOptions,
} from '../permissions/remember-offers.ts';
import type { ApprovalAnswer, ApprovalView, OwnerAnswer } from '../shared/records/approval.ts';
import type { PolicyRequest, PolicyVerdict, RememberOption } from '../shared/records/permission.ts';
import { ask, type CardOptions } from './approval-sheet.ts';
import { namedPlace, type Asked, type KindRow } from './kind-row.ts';
import type { OutboxAction } from './outbox-action.ts';
import { watch } from './still-wanted.ts';

export function subjectOf(row: KindRow, asked: Asked): string {
  return row.subject?.(asked) ?? asked.request.path ?? '';
}

export async function cardOf(row: KindRow, asked: Asked, verdict: PolicyVerdict): Promise<ApprovalView> {
  const { agent_id, agent_name, kind, conversation_id } = asked.action;
  const mayStopAsking = !alwaysAsks(asked.request, verdict);
  const deny_pattern = refusalPattern(asked.request);
  const { path = '', cwd = '', dirs = [], sources = [] } = asked.request;
  const server = [...new Set([path, cwd, ...dirs, ...sources].map(serverOf))].filter(Boolean).join(', ');
  return {
    ...(await row.card?.(asked)),
    agent_id,
    agent_name,
    kind,
    conversation_id,
    subject: subjectOf(row, asked),
    ...(server && { server }),
    ...(leadsElsewhere(asked) && { real_place: asked.judgedPlace }),
    protected: verdict.protected ?? '',
    risk: asked.request.risk ?? [],
    remember: mayStopAsking ? rememberOptions(asked.request) : [],
    allow_bypass: mayStopAsking,
    deny_pattern,
    deny_kind: refusedKind(asked.request, deny_pattern),
  };
}

function leadsElsewhere({ request, judgedPlace }: Asked): boolean {
  return judgedPlace ? writtenForm(judgedPlace) !== writtenForm(namedPlace(request)) : false;
}

/**
 * Shows the card and waits for the owner's answer. The card also ends at the action's deadline and when the run that
 * asked is stopped. If the owner's rules decide `request` meanwhile, the card ends too, with the answer "outdated".
 */
export async function askOwner(
  card: ApprovalView,
  action: OutboxAction,
  request: PolicyRequest,
  more: Pick<CardOptions, 'waitsFor' | 'renew'> = {},
): Promise<ApprovalAnswer> {
  const liveness = watch(action);
  const ruled = new AbortController();
  const applyRules = () => decide(request).decision !== 'ask' && ruled.abort();
  const stopListening = policyChanged.listen(applyRules);
  applyRules(); // the rules may have changed since the card was built
  const signal = AbortSignal.any([liveness.signal, ruled.signal]);
  try {
    const answer = await ask(card, { ...more, expiresAt: action.expires_at * 1000, signal });
    const isRuled = answer.choice === 'withdrawn' && !liveness.signal.aborted;
    return isRuled ? { choice: 'outdated' } : answer;
  } finally {
    stopListening();
    liveness.stop();
  }
}

/**
 * Saves a lasting grant or refusal exactly as the approval card showed it. Doesn't look the folder up again: a changed
 * link could lead to another one. Returns the activity log's words for the choice; empty if the policy doesn't change.
 */
export function applyAnswer(answer: OwnerAnswer, card: ApprovalView, request: PolicyRequest): string {
  if (answer.choice === 'deny')
    return answer.remember ? `deny rule: ${ruleText(refuseForGood(request, card.deny_pattern))}` : '';

  if (request.new_start) confirmStart(request.new_start);
  const offer = card.remember.find(({ id }) => id === answer.remember);
  if (offer) remember(offer, request);
  if (!answer.bypass_hours) return offer ? grantText(offer) : '';
  allowForHours(answer.bypass_hours);
  return `bypass for ${answer.bypass_hours}h`;
}

export function ruleText({ kind, pattern }: { kind: string; pattern: string }): string {
  return `${kind}(${pattern})`;
}

function grantText(offer: RememberOption): string {
  return offer.type === 'folder' ? `work folder: ${offer.folder}` : `rule: ${ruleText(offer.rule)}`;
}
