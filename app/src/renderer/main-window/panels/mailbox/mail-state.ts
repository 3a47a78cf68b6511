// The state of the mailbox: what it shows, and the email being written. The state is kept when the panel is closed.
import type { MailboxListing, MailFolder, MailMessage } from '../../../../shared/records/panel.ts';
import { confirmDialog } from '../../../controls/dialogs.ts';
import { openCopy, type WorkingCopy } from '../../../controls/working-copy.ts';
import { listeners } from '../../../shared/listeners.ts';
import { panelPartCopy } from '../../ground/panel-copy.ts';
import { stateOfVisit } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { prefill, type MailFields, type MailKind } from './mail-prefill.ts';
import { t } from './words.ts';

export interface Compose {
  kind: MailKind;
  /** The email that is answered or forwarded. */
  message?: MailMessage;
  agentId: string;
  fields: MailFields;
  /** The initial content, to tell whether the owner has typed anything. */
  prefilled: MailFields;
  copy: WorkingCopy<MailFields & { agentId: string }>;
  isSending?: boolean;
  failure?: unknown;
}

interface Sender {
  id: string;
  name: string;
  address: string;
}

/** The folder and the search, for all businesses, kept until the sign-out. */
export const mailChoice = { folder: 'inbox' as MailFolder, search: '' };

export const mailState = stateOfVisit('business', () => ({
  /** The selected agent; empty for all mailboxes. */
  agent: '',
  openId: '',
  compose: null as Compose | null,
  messages: [] as MailMessage[],
  /** The email that was open when the list was last read, which the list may no longer contain. */
  kept: undefined as MailMessage | undefined,
  /** The agents found in emails so far, by id, with their names and addresses. */
  senders: new Map<string, Sender>(),
  counts: {} as NonNullable<MailboxListing['counts']>,
  agentCounts: {} as NonNullable<MailboxListing['agent_counts']>,
  /** The time until which the reading pane confirms that an email was sent. */
  flashUntil: 0,
}));

/** Events for the open panel, also about requests that were sent before it was last opened. */
export const mailEvents = {
  changed: listeners(),
  /** Tells that the list of emails is out of date. */
  stale: listeners(),
  sent: listeners(),
  /** Tells that an email was marked as read. A list that was requested before may still call it unread. */
  marked: listeners(),
};

export function changeMail(change: Partial<ReturnType<typeof mailState>>) {
  Object.assign(mailState(), change);
  mailEvents.changed.tell();
}

export function openMail(): MailMessage | undefined {
  const { messages, kept, openId } = mailState();
  return messages.find(({ id }) => id === openId) ?? (kept?.id === openId ? kept : undefined);
}

export function startWriting(kind: MailKind, message?: MailMessage) {
  const prefilled = prefill(kind, message);
  const sender = message ? (message.agent_id ?? '') : mailState().agent;
  const place = panelPartCopy('mailbox_title', 'email', message?.id ?? '', kind);
  const copy = openCopy(place, { ...prefilled, agentId: sender });
  const { agentId, ...fields } = copy.value();
  changeMail({
    compose: { kind, message, agentId, prefilled, fields, copy },
    openId: message?.id ?? '',
    flashUntil: 0,
  });
}

/** Stores the unfinished email. Call this at each change of the form. */
export const noteMail = ({ copy, fields, agentId }: Compose) => copy.change({ ...fields, agentId });

export function hasDraft() {
  const { compose } = mailState();
  const isTyped = (key: keyof MailFields) => compose?.fields[key].trim() !== compose?.prefilled[key].trim();
  return isTyped('to') || isTyped('subject') || isTyped('body');
}

/** Closes the email form and runs `goOn`. If something was typed, the owner is asked first. */
export async function leavingDraft(goOn: () => unknown) {
  const own = mailState();
  if (hasDraft()) {
    const agrees = await confirmDialog({
      title: () => t('mail_discard_title'),
      body: () => t('mail_discard_body'),
      confirm: () => t('mail_discard'),
      cancel: () => t('mail_keep_writing'),
      danger: true,
    });
    if (!agrees || own !== mailState()) return;
  }
  own.compose?.copy.end();
  own.compose = null;
  goOn();
}

/** Remembers senders from emails: only emails contain the addresses, and the names of agents outside the roster. */
export function noteSenders(messages: MailMessage[]) {
  for (const { agent_id, agent_name, agent_email_address } of messages)
    addSender(mailState().senders, agent_id, agent_name, agent_email_address);
}

/** The possible senders: the manager, the roster, then agents known only from emails. */
export function mailSenders() {
  const senders = new Map<string, Sender>();
  const { manager, agents } = state.roster;
  addSender(senders, manager?.agent_id, manager?.name);
  for (const { agent } of agents) addSender(senders, agent.id, agent.name);
  for (const { id, name, address } of mailState().senders.values()) addSender(senders, id, name, address);
  return [...senders.values()].filter(({ name, address }) => name || address);
}

function addSender(senders: Map<string, Sender>, id = '', name = '', address = '') {
  const known = senders.get(id);
  if (id) senders.set(id, { id, name: known?.name || name, address: known?.address || address });
}
