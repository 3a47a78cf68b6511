// Details that the platform recorded about a reply: whether the work passed its review, and how the run did the work.
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { t, type WordKey } from '../../../words/lookup.ts';

const deliveryWords = new Map<string, WordKey>([
  ['awaiting_review', 'delivery_awaiting_review'],
  ['revision_required', 'delivery_revision_required'],
  ['accepted', 'delivery_accepted'],
  ['superseded', 'delivery_superseded'],
  ['paused', 'delivery_paused'],
  ['unavailable', 'delivery_unavailable'],
]);

const statusWords = new Map<unknown, WordKey>([
  ['failed', 'exec_st_failed'],
  ['error', 'exec_st_failed'],
  ['cancelled', 'exec_st_cancelled'],
  ['blocked', 'exec_st_blocked'],
  ['awaiting_approval', 'exec_st_awaiting'],
  ['awaiting_user_input', 'exec_st_awaiting'],
]);

export function deliveryFacts({ delivery_acceptance: delivery, execution_routing: routing }: ChatMessage) {
  const facts: HTMLElement[] = [];
  if (delivery?.state) {
    const { state, task_id } = delivery;
    const word = deliveryWords.get(state);
    const badge = el('span', 'delivery-badge', word ? () => t(word) : state);
    if (word) badge.classList.add(state); // not for an unknown state, which could be the name of any class
    badge.dataset.tip = task_id ? `${state} · ${task_id}` : state;
    facts.push(badge);
  }
  if (executionDetails(routing)) {
    const details = el('details', 'exec-details');
    details.appendChild(el('summary')).append(
      el('span', '', () => t('details')),
      iconEl('chevron', 12),
    );
    details.append(el('div', 'exec-detail-body', () => executionDetails(routing)));
    facts.push(details);
  }
  return facts;
}

function executionDetails(recorded: unknown): string {
  const routing = (recorded ?? {}) as Record<string, unknown>;
  if (!routing.recorded) return '';
  const status = statusWords.get(routing.status);
  const isOther = (value: unknown, ...plain: unknown[]) => Boolean(value) && !plain.includes(value);
  const team = isOther(routing.profile, 'direct') || isOther(routing.orchestration_mode, 'direct', 'single');
  const delegated = Number(routing.delegations_count);
  return [
    status && `${t('exec_status')}: ${t(status)}`,
    team && t('exec_team'),
    routing.requires_tool_use && t('exec_tools_required'),
    routing.receipt_required && t('exec_receipt_required'),
    routing.action_continuation && t('exec_continuation'),
    delegated && `${t('exec_delegations')}: ${Number(routing.completed_delegations_count) || 0}/${delegated}`,
    routing.fallback && t('exec_fallback'),
  ]
    .filter(Boolean)
    .join(' · ');
}
