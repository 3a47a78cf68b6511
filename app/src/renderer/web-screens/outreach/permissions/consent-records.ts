// Reads contacts' consent records, and puts them into words.
import { asList, asNumber, asRecord, asText, texts } from '../../../screens/host/index.ts';
import { formatPlatformTime } from '../../kit/index.ts';
import type { Speech } from '../../runtime/index.ts';

export const CHANNELS = ['email', 'whatsapp', 'sms'] as const;
type ConsentChannel = (typeof CHANNELS)[number];

export interface Consent {
  /** The contact's consent by channel. A record without a time or a source proves no consent and is left out. */
  optIns: Partial<Record<ConsentChannel, { granted_at: string; source: string; evidence: string }>>;
  sms_opt_out: boolean;
  whatsapp_opt_out: boolean;
  unsubscribed_at: string;
  unsubscribe_source: string;
}

export function readConsent(value: unknown): Consent {
  const record = asRecord(value);
  const optIns = CHANNELS.map(
    (channel) => [channel, texts(record[`${channel}_opt_in`], 'granted_at', 'source', 'evidence')] as const,
  ).filter(([, { granted_at, source }]) => granted_at && source);
  return {
    optIns: Object.fromEntries(optIns),
    sms_opt_out: record.sms_opt_out === true,
    whatsapp_opt_out: record.whatsapp_opt_out === true,
    ...texts(record, 'unsubscribed_at', 'unsubscribe_source'),
  };
}

const readContact = (value: unknown) => ({
  ...texts(value, 'id', 'full_name', 'email', 'phone', 'status'),
  consent: readConsent(asRecord(value).consent),
});

const readChange = (value: unknown) => texts(value, 'occurred_at', 'actor_kind', 'actor_id', 'source');

export type PermissionRow = ReturnType<typeof readRow>;

const readRow = (value: unknown) => ({
  ...readContact(value),
  ...readChange(value),
  email_restricted: asRecord(value).email_restricted === true,
});

export const readPermissions = (answer: unknown) => {
  const { contacts, count, counts } = asRecord(answer);
  const of = asRecord(counts);
  return {
    rows: asList(contacts).map(readRow),
    count: asNumber(count),
    counts: {
      all: asNumber(of.all_count),
      documented: asNumber(of.documented),
      blocked: asNumber(of.blocked),
      unknown: asNumber(of.unknown),
    },
  };
};

export type ConsentChangeEvent = ReturnType<typeof readConsentHistory>['events'][number];

export function readConsentHistory(answer: unknown) {
  const { contact, email_blocks, events, count } = asRecord(answer);
  return {
    contact: readContact(contact),
    blocks: asList(email_blocks).map((one) =>
      texts(one, 'id', 'scope', 'app_name', 'created_at', 'source', 'reason'),
    ),
    events: asList(events).map((value, at) => {
      const { before, after } = asRecord(value);
      return {
        ...readChange(value),
        id: String(at),
        before: asText(asRecord(before).status),
        after: asText(asRecord(after).status),
        consent: readConsent(asRecord(after).consent),
      };
    }),
    count: asNumber(count),
  };
}

/** Words for consent records. Missing values read "Not recorded". */
export function consentWords({ say, lang }: Pick<Speech, 'say' | 'lang'>) {
  const none = say('Not recorded');
  const states: Record<string, string> = {
    active: say('Active — not proof of consent'),
    unsubscribed: say('Unsubscribed'),
    suppressed: say('Blocked'),
    bounced: say('Bounced'),
    archived: say('Archived'),
  };
  const sources: Record<string, string> = {
    contact_editor: say('Contact editor'),
    contact_import: say('Contact import'),
    agent_contact_tool: say('Agent contact tool'),
    whatsapp_reply: say('Recipient WhatsApp request'),
    unattributed_write: none,
  };
  const actors: Record<string, string> = {
    user: say('Account user'),
    contact: say('Recipient'),
    agent: say('Agent'),
  };
  return {
    none,
    state: (status: string) => states[status] ?? status,
    source: (source: string) => (sources[source] ?? source) || none,
    actor: (kind: string) => actors[kind] ?? none,
    date: (value: string) => formatPlatformTime(value, lang) || none,
  };
}
