// The English names of the platform's codes. They are translated when they are shown. The compiler reports names that
// are missing in the screen's words.
import { CONTRACT_FIELDS } from '../../../shared/contract-fields.ts';
import { LANGUAGES } from '../../../shared/languages.ts';
import { t, type ContractText } from './words.ts';

type Table = Readonly<Record<string, string>>;
type Names = Readonly<Record<string, ContractText>>;

/** The states of a contract that waits for signatures. */
const ACTIVE = ['sent', 'in_progress'];
export const isActive = ({ status }: { status: string }) => ACTIVE.includes(status);

interface ContractState {
  name: ContractText;
  badge: '' | 'ok' | 'warn' | 'bad' | 'accent';
  /** The color of the card at the top of an opened contract. */
  card: 'draft' | 'wait' | 'done' | 'stopped';
}

export const STATES: Readonly<Record<string, ContractState>> = {
  draft: { name: 'Draft', badge: '', card: 'draft' },
  sent: { name: 'Awaiting signature', badge: 'accent', card: 'wait' },
  in_progress: { name: 'In progress', badge: 'accent', card: 'wait' },
  finalizing: { name: 'Preparing final copies', badge: 'accent', card: 'wait' },
  completed: { name: 'Signed', badge: 'ok', card: 'done' },
  voided: { name: 'Voided', badge: '', card: 'stopped' },
  declined: { name: 'Declined', badge: 'bad', card: 'stopped' },
  expired: { name: 'Expired', badge: 'warn', card: 'stopped' },
};
const stateOf = (status: string) => (Object.hasOwn(STATES, status) ? STATES[status] : undefined);

export const EVENTS: Names = {
  change_requested: 'Signer requested a review',
  change_request_resolved: 'Reply saved for the signer',
  signing_link_replaced: 'Recipient links replaced',
  signing_link_shared: 'Share link created',
  signing_link_opened: 'Document opened for signing',
  lifecycle_updated: 'Contract tracking updated',
  management_updated: 'Management details updated',
  reminder_schedule_updated: 'Reminder schedule updated',
  draft_saved: 'Draft saved',
  sent: 'Invitations queued',
  code_requested: 'Verification code requested',
  mailbox_verified: 'Mailbox verified',
  verification_failed: 'Verification failed',
  signed: 'Signed',
  approved: 'Approved',
  completed: 'Final copies produced',
  reminded: 'Reminder queued',
  voided: 'Voided',
  declined: 'Recipient declined',
  expired: 'Expired',
  archived: 'Archived',
  unarchived: 'Unarchived',
};

export const DELIVERY_STATES: Names = {
  pending: 'Queued',
  processing: 'Sending',
  accepted: 'Accepted by provider',
  delivered: 'Delivered',
  bounced: 'Bounced',
  failed: 'Failed',
  unknown: 'Delivery outcome unknown',
  cancelled: 'Cancelled',
  done: 'Done',
  superseded: 'Replaced by a new attempt',
};

export const DELIVERY_KINDS: Names = {
  finalize: 'Finalize signed files',
  complete: 'Final copy',
  complete_whatsapp: 'Final copy',
  otp: 'Verification code',
  invite: 'Invitation',
  webhook: 'Webhook',
};

const RECIPIENT_STATES: Names = {
  closed: 'Request closed',
  signed: 'Signed / approved',
  copy: 'Final copy',
  waiting_order: 'Waiting for earlier signer',
  opened: 'Opened for signing',
  waiting: 'Awaiting signature',
};

const LIFECYCLE_STATES: Names = {
  unconfigured: 'Not configured',
  unknown: 'Start date required',
  future: 'Not yet effective',
  active: 'Within tracked term',
  ended: 'Tracked term ended',
  renewal_review: 'Renewal review needed',
  terminated: 'Marked as terminated',
};

export const MILESTONES: Names = {
  effective: 'Effective date',
  end: 'Contract end date',
  notice: 'Cancellation notice deadline',
  termination: 'Termination date',
};

/** The kinds of fields that signers can fill in. */
export const FIELD_TYPES: Names = Object.fromEntries(
  Object.entries(CONTRACT_FIELDS).map(([type, { name }]) => [type, name]),
);

export const VALIDATIONS: Names = {
  auto: 'Use field type',
  none: 'No format check',
  email: 'Email address',
  phone: 'Phone number',
  identity: 'General identity number',
  israeli_id: 'Israeli ID (checksum)',
};

/** The roles that a member of the team can be given. */
export const ROLES: Names = { viewer: 'Viewer', editor: 'Editor', sender: 'Sender', admin: 'Admin' };

/** The properties in which two revisions of a template can differ. */
export const COMPARE: Names = {
  title: 'Contract title',
  message: 'Invitation message',
  language: 'Language',
  documents: 'Source documents',
  signing_options: 'Signing access',
  delivery_settings: 'Copy delivery',
  recipient_experience: 'Signer experience',
  annotations: 'Document annotations',
  fields: 'Field',
  recipients: 'Role',
  label: 'Label',
  type: 'Type',
  required: 'Required',
  x: 'Horizontal position',
  y: 'Vertical position',
  width: 'Width',
  height: 'Height',
  validation: 'Validation',
  options: 'Options',
  page: 'Page',
  order: 'Signing order',
  role: 'Role',
  slot_label: 'Role name',
  condition: 'Visibility condition',
  linked_to: 'Linked answer',
  recipient_id: 'Recipient assignment',
  document_id: 'Document',
  option_list_source: 'Option list source',
};

const languages = LANGUAGES.map(({ code, name }) => [code, name.replace(/ \(.*/, '')]);
/** The languages for invitations and signing, each in its own name. */
export const LANGS: Table = Object.fromEntries([...languages.slice(0, 2), ...languages.slice(2).sort()]);

/** The translated name of a code; undefined if the table has none. */
export function wordIn(table: Table, code: string): string | undefined {
  return Object.hasOwn(table, code) ? t(table[code]!) : undefined;
}

export function statusLabel(status: string) {
  const state = stateOf(status);
  return state ? t(state.name) : status;
}
export const badgeTone = (status: string) => stateOf(status)?.badge ?? '';
export const cardTone = (status: string) => stateOf(status)?.card ?? 'wait';
export const typeLabel = (type: string) => wordIn(FIELD_TYPES, type) ?? type;
/** "owner" isn't in `ROLES`, since nobody can be given that role. */
export const roleLabel = (role: string) => (role === 'owner' ? t('Owner') : (wordIn(ROLES, role) ?? role));
export const recipientState = (state = 'waiting') =>
  wordIn(RECIPIENT_STATES, state) ?? t('Awaiting signature');
export const lifecycleState = (state: string) => wordIn(LIFECYCLE_STATES, state) ?? t('Start date required');

/** The options of a choice: all codes with their words, in the table's order. */
export const choicesOf = (table: Table) =>
  Object.entries(table).map(([value, label]) => ({ value, label: t(label) }));
