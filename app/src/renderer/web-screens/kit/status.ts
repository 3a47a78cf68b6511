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
 * The color of each status, under the name that the platform sends: `STATUS_ALIASES` is only for labels. All other
 * statuses are gray. Colors that depend on more than a status are in `outreach/conversations/` and
 * `outreach/permissions/`.
 */
const tones = {
  /** The statuses of contacts, messages, campaigns, templates and workflows. */
  outreach: {
    green: ['sent', 'delivered', 'read', 'approved', 'active', 'completed'],
    red: ['failed', 'error', 'rejected', 'submission_failed', 'draft_validation_failed'],
    amber: ['queued', 'scheduled', 'sending', 'pending', 'paused', 'submitted', 'processing'],
  },
  callCampaign: { green: ['running'], blue: ['completed'], amber: ['paused'], red: ['stopped'] },
  lead: { green: ['won'], blue: ['qualified'], amber: ['in_progress'] },
  phoneNumber: { green: ['active'], blue: ['buying'], amber: ['paused'], red: ['failed'] },
} satisfies Record<string, Partial<Record<Tone, string[]>>>;

export function toneOf(kind: keyof typeof tones, status: string): Tone {
  const found = Object.entries(tones[kind]).find(([, statuses]) => statuses.includes(status.toLowerCase()));
  return (found?.[0] ?? 'default') as Tone;
}

export const statusTone = (status: string) => toneOf('outreach', status);

/** Whether a workflow may run. */
export const isApproved = ({ status }: { status: string }) => ['approved', 'active'].includes(status);

/**
 * With `scheduled`, the label of "queued" is "scheduled". `emailQueued` is for a campaign whose emails have all been
 * passed on for sending: its label is "queued for email", whatever its `status`.
 */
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
