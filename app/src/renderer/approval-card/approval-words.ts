// Describes an approval request of the platform in words. The owner never sees the tool's name or an id.
import type { PendingApproval } from '../../shared/records/waiting.ts';
import { withUnseenSpelled } from '../../shared/unseen-marks.ts';
import { t } from '../words/lookup.ts';

const separator = ' — ';
const longestTitle = 90;

/** Tools that can't be approved for good. The platform refuses a standing rule for them too. */
const NEVER_STANDING = ['payments.charge', 'system.exact_contract_batch', 'agents.platform_write'];

/** Tools that never cost money. Any other tool may cost some. */
const FREE = ['email.send', 'memory.write', 'workspace.write'];

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

export function approvalParts(approval: PendingApproval): { title: string; detail: string } {
  const { title, detail } = partsAsWritten(approval);
  return { title: withUnseenSpelled(title), detail: withUnseenSpelled(detail) };
}

function partsAsWritten(approval: PendingApproval) {
  const human = approval.action?._human;
  if (human?.title) return { title: String(human.title), detail: textOf(human.summary) };
  const text = approvalText(approval);
  const at = text.indexOf(separator);
  if (at < 1 || at > longestTitle) return { title: text, detail: '' };
  return { title: text.slice(0, at), detail: text.slice(at + separator.length) };
}

function approvalText({ _human, action, metadata }: PendingApproval): string {
  const told = [_human, action?._human?.summary, metadata?.approval_preview, action?.description];
  return told.map(textOf).find(Boolean) ?? t('approval_title');
}

export function approvalId({ id, approval_id }: PendingApproval): string {
  return String(id || approval_id || '');
}

export function approvalTool({ action, metadata, tool }: PendingApproval): string {
  return textOf(action?.tool || metadata?.tool || tool).trim();
}

export function mayBeStanding(tool: string): boolean {
  return tool !== '' && !NEVER_STANDING.includes(tool);
}

/** Whether the action certainly costs nothing. Only then may a spoken "yes" approve it at once. */
export const isFree = (tool: string) => FREE.includes(tool);

export const approvalAgentId = ({ agent_id, _context }: PendingApproval) =>
  agent_id || _context?.agent?.id || '';

/** The id of the approval's conversation; empty if the approval names none. */
export function approvalConversationId({ action, _context, conversation_id }: PendingApproval): string {
  const context = action?._approval_context ?? _context;
  return String(context?.conversation_id || conversation_id || _context?.conversation?.id || '');
}

/** An approval that names no conversation is shown in all conversations of its agent. */
export function approvalBelongsHere(approval: PendingApproval, conversationId: string): boolean {
  return ['', conversationId].includes(approvalConversationId(approval));
}
