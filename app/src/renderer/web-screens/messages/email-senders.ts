// The senders of a business's email: the account's own, and those of the apps that the business has built on the
// platform.
import { asList, asNumber, asRecord, asText, texts } from '../../screens/host/index.ts';
import { joined } from '../../words/figures.ts';
import type { Speech } from '../runtime/index.ts';

const TEXTS = ['app_id', 'name', 'scope', 'sender_email', 'provider'] as const;
const FORM = ['connection_id', 'sender_name', 'organization_name', 'postal_address'] as const;

export interface GmailSetup extends Record<(typeof FORM)[number], string> {
  accept_permission_based_sending: boolean;
}

export type EmailSender = ReturnType<typeof readSender>;

const readSender = (value: unknown) => ({
  ...texts(value, ...TEXTS),
  ready: asRecord(value).ready === true,
  configured: asRecord(value).configured === true,
  configuration: texts(asRecord(value).configuration, ...FORM),
});

export function readEmailSenders(answer: unknown) {
  const { senders, email_usage } = asRecord(answer);
  const { used, allowance, resets_at } = asRecord(email_usage);
  return {
    senders: asList(senders).map(readSender),
    usage: email_usage
      ? {
          recipients: asNumber(asRecord(used).recipients),
          bytes: asNumber(asRecord(used).wire_bytes),
          allowedRecipients: asNumber(asRecord(allowance).monthly_recipients),
          allowedBytes: asNumber(asRecord(allowance).monthly_bytes),
          resetsAt: asText(resets_at),
        }
      : undefined,
  };
}

export const readGmailConnection = (value: unknown) => ({
  ...texts(value, 'connection_id', 'email', 'label'),
  ready: asRecord(value).ready === true,
});

export const emailSenderName = ({ scope, name, sender_email }: EmailSender, { say }: Pick<Speech, 'say'>) =>
  joined(scope === 'account' ? say('My account sender') : name, sender_email);

/** The sender to choose by default: the only one that is ready, else the account's own. */
export function defaultSender(senders: EmailSender[]): EmailSender | undefined {
  const ready = senders.filter((one) => one.ready);
  return ready.length === 1 ? ready[0] : senders.find(({ scope }) => scope === 'account');
}

/** Leaves out the senders of apps that were never set up, except the chosen one. */
export const visibleSenders = (senders: EmailSender[], chosen: string) =>
  senders.filter(
    ({ app_id, scope, configured, ready }) => scope === 'account' || configured || ready || app_id === chosen,
  );
