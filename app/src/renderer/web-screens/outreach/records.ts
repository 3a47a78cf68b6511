// Reads the platform's records of contact lists, contacts, settings and workflows.
import { asList, asNumber, asRecord, asText, texts } from '../../screens/host/index.ts';
import { readWhatsAppNumber, type WhatsAppNumber } from '../messages/whatsapp-accounts.ts';

export type AudienceList = ReturnType<typeof readList>;

export const readList = (value: unknown) => ({
  ...texts(value, 'id', 'name', 'description', 'source_type', 'updated_at'),
  contacts_count: asNumber(asRecord(value).contacts_count),
});

/** Kinds of activity that the platform counts for each contact. */
const COUNTED = ['sent', 'delivered', 'replies', 'opened', 'clicked', 'read', 'failed'] as const;
export type Counted = (typeof COUNTED)[number];

export type AudienceContact = ReturnType<typeof readContact>;

export function readContact(value: unknown) {
  const record = asRecord(value);
  const of = <Key extends string, Value>(keys: readonly Key[], read: (key: Key) => Value) =>
    Object.fromEntries(keys.map((key) => [key, read(key)])) as Record<Key, Value>;
  return {
    ...texts(
      value,
      ...(['id', 'full_name', 'first_name', 'email', 'phone', 'status'] as const),
      ...(['created_at', 'updated_at', 'source_type', 'locale'] as const),
    ),
    list_names: asList(record.list_names).map(asText),
    lists_count: asNumber(record.lists_count),
    counts: of(COUNTED, (key) => asNumber(record[`${key}_count`])),
    latest: of(COUNTED, (key) => asText(record[`last_${key}`])),
    fields: asRecord(record.fields),
    consent: asRecord(record.consent),
  };
}

/** The first of a contact's name, email and phone that is known. */
export const nameOf = ({
  full_name,
  first_name = '',
  email,
  phone,
}: {
  full_name: string;
  first_name?: string;
  email: string;
  phone: string;
}) => full_name || first_name || email || phone;

interface AudienceSettings {
  is_enabled: boolean;
  effective_enabled: boolean;
  env_disabled: boolean;
}

/** Reads the settings; undefined if the answer doesn't tell whether sending is on. */
function readSettings(value: unknown): AudienceSettings | undefined {
  const { is_enabled, effective_enabled, env_disabled } = asRecord(value);
  if (typeof is_enabled !== 'boolean') return undefined;
  return { is_enabled, effective_enabled: effective_enabled !== false, env_disabled: env_disabled === true };
}

export interface AudienceDashboard {
  settings: AudienceSettings | undefined;
  lists: AudienceList[];
  automations: { id: string; name: string; description: string; enabled: boolean }[];
  workflows: { id: string; name: string; status: string }[];
  /** Whether the account may use workflows. */
  hasWorkflows: boolean;
  senders: WhatsAppNumber[];
}

export const readWorkflows = (value: unknown) =>
  asList(asRecord(value).workflows).map((one) => texts(one, 'id', 'name', 'status'));

export function readDashboard(value: unknown, lists: AudienceList[]): AudienceDashboard {
  const record = asRecord(value);
  return {
    lists,
    settings: readSettings(record.settings),
    automations: asList(record.automations).map((one) => ({
      ...texts(one, 'id', 'name', 'description'),
      enabled: asRecord(one).enabled === true,
    })),
    workflows: readWorkflows(value),
    hasWorkflows: record.workflows_enabled !== false,
    senders: asList(record.senders).map(readWhatsAppNumber),
  };
}
