// The words and the tones of all that has a status: contacts, messages, campaigns, templates.
import type { Speech } from '../runtime/index.ts';
import english from '../runtime/locales/en.json';
import type { Tone } from './marks.tsx';

const STATUS_ALIASES: Record<string, string> = {
  open: 'opened',
  click: 'clicked',
  delivery: 'delivered',
  bounce: 'failed',
  submitted: 'pending',
  local_approval_required: 'pending',
  error: 'failed',
  submission_failed: 'failed',
  draft_validation_failed: 'failed',
  disabled: 'paused',
  in_appeal: 'pending',
  deleted: 'archived',
  pending_delivery: 'queued',
  removed: 'unsubscribed',
};

/** By the platform's names, not by those above. What isn't here is gray; `ToneBadge` gives each tone its colors. */
const tones: [Tone, string[]][] = [
  ['green', ['sent', 'delivered', 'read', 'approved', 'active', 'completed']],
  ['red', ['failed', 'error', 'rejected', 'submission_failed', 'draft_validation_failed']],
  ['amber', ['queued', 'scheduled', 'sending', 'pending', 'paused', 'submitted', 'processing']],
];

export const statusTone = (status: string): Tone =>
  tones.find(([, statuses]) => statuses.includes(status.toLowerCase()))?.[0] ?? 'default';

/** What `t` needs is `useI18n()`. `scheduled` is for what waits for its time, `emailQueued` for a mail in the queue. */
export function statusLabel(
  status: string,
  { t }: Pick<Speech, 't'>,
  { scheduled = false, emailQueued = false } = {},
): string {
  if (emailQueued) return t('statusWords.emailQueued');
  const given = status.trim().toLowerCase();
  if (!given) return '—';
  const known = STATUS_ALIASES[given] ?? given;
  const key = `statusWords.${scheduled && known === 'queued' ? 'scheduled' : known}`;
  return t(Object.hasOwn(english, key) ? key : 'statusWords.unknown');
}
