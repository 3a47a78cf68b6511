// Labels for what is done after a call, how far it has come, and why it was skipped.
import type { Speech } from '../../runtime/index.ts';
import type { Receipt } from './records.ts';

type Say = Speech['say'];
/** `say` finds a text by its English words, `t` by a key, for words whose Hebrew depends on what they describe. */
type Speaker = Pick<Speech, 'say' | 't'>;
type Labels = Record<string, string>;

const labelled = (labels: Labels, name: string, other = name) =>
  (Object.hasOwn(labels, name) && labels[name]) || other;

/** The label of each action, by the platform's name for it. An action without a label is shown by that name. */
const connectionActionLabels = (say: Say): Labels => ({
  'audience.contact.upsert': say('Update contact & lists'),
  'audience.workflow.enqueue': say('Enroll in a journey'),
  'agent.task.enqueue': say('Assign an agent task'),
  'audience.conversion.record': say('Record a lead'),
});
export const actionLabel = (say: Say, action: string) => labelled(connectionActionLabels(say), action);

/** The word for the status of an agent's published connections, or of an action that they have started after a call. */
export const handoffStatus = (say: Say, status: string) =>
  labelled(
    {
      queued: say('Queued'),
      retry: say('Retry pending'),
      failed: say('Needs attention'),
      completed: say('Handoff complete'),
      paused: say('Paused'),
      active: say('Active'),
    },
    status,
  );

export const skipReason = (say: Say, reason: string) =>
  labelled(
    {
      condition: say('Condition did not match'),
      already_member: say('Already a list member — not enrolled again'),
      contact_suppressed: say('Not started under the contact’s messaging preferences'),
      contact_step_skipped: say('Previous contact step was skipped'),
    },
    reason,
    say('Skipped by policy'),
  );

/** The word for the state of an agent's task or run, or of a journey. */
export const executionState = (say: Say, state: string) => {
  const failed = say('Failed');
  const waiting = say('Waiting for your input');
  return labelled(
    {
      active: say('Active'),
      queued: say('Queued'),
      running: say('Running'),
      completed: say('Completed by the execution engine'),
      blocked: say('Blocked — needs attention'),
      error: failed,
      failed,
      awaiting_approval: say('Waiting for your approval'),
      awaiting_user_input: waiting,
      waiting_for_user_input: waiting,
      review_incomplete: say('Review incomplete'),
      paused: say('Paused'),
      stopped: say('Stopped'),
      cancelled: say('Canceled'),
      archived: say('Archived'),
      draft: say('Draft'),
    },
    state,
    say('Other execution state'),
  );
};

/** The word for the delivery status of a journey's first message. */
export const openingDelivery = ({ say, t }: Speaker, status: string) =>
  labelled(
    {
      queued: say('Queued'),
      pending: t('statusWords.pending'),
      sending: t('statusWords.sending'),
      sent: say('Submitted to provider'),
      delivered: say('Delivered according to provider'),
      read: say('Read according to provider'),
      failed: say('Sending failed'),
      skipped: say('Skipped'),
      cancelled: say('Canceled'),
    },
    status,
    say('No delivery confirmation yet'),
  );

export const webhookDelivery = ({ say, t }: Speaker, status: string) =>
  labelled(
    {
      queued: say('Queued'),
      sending: t('statusWords.sending'),
      retry: say('Retry pending'),
      accepted: say('Endpoint accepted'),
      failed: say('Failed'),
      cancelled: say('Canceled after configuration change'),
    },
    status,
  );

export function resultKind(say: Say, key: string) {
  if (key === 'contact' || key.startsWith('segment_')) return say('Contact');
  return labelled({ journey: say('Journey'), lead: say('Lead analytics') }, key, say('Agent task'));
}

export const receiptLabel = (say: Say, kind: Receipt) =>
  ({
    contact_id: say('Contact'),
    task_id: say('Agent task'),
    campaign_id: say('Journey campaign'),
    conversion_id: say('Conversion record'),
  })[kind];
