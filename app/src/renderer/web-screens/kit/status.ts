// Labels and tones for the status of contacts, messages, campaigns and templates.
import type { Speech } from '../runtime/index.ts';
import english from '../runtime/locales/en.json';
import type { Tone } from './badges-and-text.tsx';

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

/**
 * By the platform's own names, not the aliases above. Any other status is gray. These have tones of their own: the
 * conversations and messages of the inbox in `outreach/inbox/inbox-records.ts`, consent in `outreach/consent/`, and
 * under `phone-agents/` campaigns in `campaigns/run-view.tsx`, leads in `leads/lead-list.tsx`, phone numbers in
 * `numbers/numbers-panel.tsx`.
 */
const tones: [Tone, string[]][] = [
  ['green', ['sent', 'delivered', 'read', 'approved', 'active', 'completed']],
  ['red', ['failed', 'error', 'rejected', 'submission_failed', 'draft_validation_failed']],
  ['amber', ['queued', 'scheduled', 'sending', 'pending', 'paused', 'submitted', 'processing']],
];

export const statusTone = (status: string): Tone =>
  tones.find(([, statuses]) => statuses.includes(status.toLowerCase()))?.[0] ?? 'default';

/** Whether a workflow may run. */
export const isApproved = ({ status }: { status: string }) => ['approved', 'active'].includes(status);

/** `t` comes from `useI18n()`. `scheduled`: a queued message waits for its time. `emailQueued`: it is an email. */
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
