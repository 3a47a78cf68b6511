// The records of the contracts screen, and the functions that read them from the platform's answers.
import { asList, asNumber, asRecord, asText, texts } from '../host/index.ts';

export interface Workspace {
  id: string;
  name: string;
  access_role: string;
  settings: { delivery_defaults?: DeliveryDefaults; delivery_defaults_revision?: number };
}

export interface SigningOptions {
  /** "link" for the link alone, "email_otp" for a link and a code by e-mail. */
  authentication: string;
  /** Invitations are sent unless this is false. */
  email_invitation?: boolean;
  delivery_mode?: string;
}

export interface WhatsAppCopy {
  phone_number_id: string;
  template_name: string;
  template_language: string;
  recipients: string[];
}

export interface DeliverySettings {
  copy_emails: string[];
  signer_email_copy?: boolean;
  whatsapp?: WhatsAppCopy;
}

export interface DeliveryDefaults {
  signing_options?: SigningOptions;
  delivery_settings?: DeliverySettings;
  recipient_experience?: unknown;
  language?: string;
}

/** Place and size as shares of a page, from its top left corner. Pages are counted from 0. */
export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Placed extends Box {
  document_id: string;
  page: number;
}

export interface Condition {
  field_id: string;
  equals: string | boolean;
}

export type InputRule =
  'help' | 'placeholder' | 'min_length' | 'max_length' | 'min' | 'max' | 'formats' | 'max_mb' | 'order';

/**
 * A field that a signer fills in. `editor/inspector.ts` sets its properties. For comparing versions of a template,
 * `COMPARE` in `code-names.ts` has their names, and `templates/compare.ts` says which values can be shown.
 */
export interface Field extends Placed {
  id: string;
  /** The recipient who fills in the field; empty until the owner has chosen one. */
  recipient_id: string;
  /** A `ContractField`, or a type that only a later version of the app knows. */
  type: string;
  label: string;
  required: boolean;
  options?: string[];
  option_list_source?: { id: string; revision: number };
  validation?: string;
  input_policy?: Partial<Record<InputRule, string | number | string[]>>;
  linked_to?: string;
  condition?: Condition;
  signature_method?: string;
  include_in_email?: boolean;
  review_status?: string;
}

export interface Annotation extends Placed {
  id: string;
  type: 'image' | 'link';
  label: string;
  image?: string;
  url?: string;
}

export interface Recipient {
  id: string;
  name: string;
  email: string;
  /** Somebody with the role "cc" only gets a copy. */
  role: string;
  order: number;
  slot_label?: string;
}

export type Values = Record<string, unknown>;

export interface Spec {
  title: string;
  message: string;
  language: string;
  signing_options?: SigningOptions;
  delivery_settings?: DeliverySettings;
  /** The app doesn't use this, but sends it back unchanged. */
  recipient_experience?: unknown;
  documents: string[];
  recipients: Recipient[];
  fields: Field[];
  annotations?: Annotation[];
  prefill?: Values;
}

export interface ContractFile {
  id: string;
  name: string;
  pages: number;
  kind: string;
}

export interface Delivery {
  id: string;
  kind: string;
  channel: string;
  destination: string;
  recipient_id: string;
  status: string;
  error_code: string;
  updated_at: string;
}

export interface ContractEvent {
  kind: string;
  at: string;
  actor: string;
  detail: { delivery_id?: string; kind?: string };
}

export interface Contract {
  id: string;
  workspace_id: string;
  status: string;
  revision: number;
  spec: Spec;
  created_at: string;
  completed_at: string;
  expires_at: string;
  /** Null if the contract was never opened; undefined if the platform doesn't say. */
  opened_at?: string | null;
  archived: boolean;
  folder: string;
  tags: string[];
  follow_up: string;
  reference_code: string;
  contact: { email: string; phone: string };
  signatures: Record<string, { signer_name: string; at: string; values: Values }>;
  recipient_progress: { recipient_id: string; state: string; opened_at: string }[];
  events: ContractEvent[];
  documents: Record<string, ContractFile>;
  artifacts: ContractFile[];
  deliveries: Delivery[];
  management: { assignee_id: string; follow_up: string; notes: string };
  management_revision: number;
  reminder_days: number;
  chain_valid: boolean;
}

export interface Template {
  id: string;
  name: string;
  revision: number;
  archived: boolean;
  spec: Spec;
}

export interface LibraryItem {
  id: string;
  name: string;
  payload: Record<string, unknown>;
  revision: number;
}

/** Reads the content of a contract. Unknown properties stay, since the content is sent back whole. */
export function readSpec(value: unknown): Spec {
  const spec = asRecord(value);
  return {
    ...spec,
    ...texts(spec, 'title', 'message', 'language'),
    documents: asList(spec.documents).map(asText),
    recipients: asList(spec.recipients).map((one) => {
      const recipient = asRecord(one);
      return {
        ...recipient,
        id: asText(recipient.id),
        name: asText(recipient.name),
        email: asText(recipient.email),
        role: asText(recipient.role) || 'signer',
        order: asNumber(recipient.order) || 1,
      };
    }),
    fields: asList(spec.fields) as Field[],
    ...(Array.isArray(spec.annotations) && { annotations: spec.annotations as Annotation[] }),
    ...(!!spec.prefill && { prefill: asRecord(spec.prefill) }),
  };
}

export function readFile(value: unknown): ContractFile {
  const file = asRecord(value);
  return {
    ...texts(file, 'id', 'name', 'kind'),
    pages: asNumber(file.pages),
  };
}

export function readContract(value: unknown): Contract {
  const contract = asRecord(value);
  const management = asRecord(contract.management);
  const contact = asRecord(contract.contact);
  return {
    ...texts(contract, 'id', 'workspace_id', 'status', 'created_at', 'completed_at', 'expires_at', 'folder'),
    ...texts(contract, 'follow_up', 'reference_code'),
    revision: asNumber(contract.revision),
    spec: readSpec(contract.spec),
    opened_at: contract.opened_at === null ? null : asText(contract.opened_at) || undefined,
    archived: contract.archived === true,
    tags: asList(contract.tags).map(asText),
    contact: { email: asText(contact.email), phone: asText(contact.phone) },
    signatures: asRecord(contract.signatures) as Contract['signatures'],
    recipient_progress: asList(contract.recipient_progress).map((one) => {
      const progress = asRecord(one);
      return {
        recipient_id: asText(progress.recipient_id),
        state: asText(progress.state),
        opened_at: asText(progress.opened_at),
      };
    }),
    events: asList(contract.events).map((one) => {
      const event = asRecord(asRecord(one).event);
      return {
        kind: asText(event.kind),
        at: asText(event.at),
        actor: asText(event.actor),
        detail: asRecord(event.detail),
      };
    }),
    documents: Object.fromEntries(
      Object.entries(asRecord(contract.documents)).map(([id, file]) => [
        id,
        readFile({ id, ...asRecord(file) }),
      ]),
    ),
    artifacts: asList(asRecord(contract.artifacts).files).map(readFile),
    deliveries: asList(contract.deliveries).map((one) => {
      const delivery = asRecord(one);
      return {
        id: asText(delivery.id),
        kind: asText(delivery.kind),
        channel: asText(delivery.channel),
        destination: asText(delivery.destination),
        recipient_id: asText(delivery.recipient_id),
        status: asText(delivery.status),
        error_code: asText(delivery.error_code),
        updated_at: asText(delivery.updated_at),
      };
    }),
    management: {
      assignee_id: asText(management.assignee_id),
      follow_up: asText(management.follow_up),
      notes: asText(management.notes),
    },
    management_revision: asNumber(contract.management_revision),
    reminder_days: asNumber(contract.reminder_days),
    chain_valid: contract.chain_valid === true,
  };
}

export function readTemplate(value: unknown): Template {
  const template = asRecord(value);
  return {
    id: asText(template.id),
    name: asText(template.name),
    revision: asNumber(template.revision) || 1,
    archived: template.archived === true,
    spec: readSpec(template.spec),
  };
}

export function readWorkspace(value: unknown): Workspace {
  const workspace = asRecord(value);
  return {
    ...texts(workspace, 'id', 'name', 'access_role'),
    settings: asRecord(workspace.settings),
  };
}

export function readLibraryItem(value: unknown): LibraryItem {
  const item = asRecord(value);
  return {
    id: asText(item.id),
    name: asText(item.name),
    payload: asRecord(item.payload),
    revision: asNumber(item.revision),
  };
}

/** Removes those who get copies of the signed contract: they were chosen for one customer. */
export const withoutCopies = ({ whatsapp: _, ...settings }: DeliverySettings): DeliverySettings => ({
  ...settings,
  copy_emails: [],
});

/** The addresses and numbers that get a copy of the signed contract, besides the signers. */
export const copiesOf = ({ delivery_settings: settings }: Pick<Spec, 'delivery_settings'>): string[] => [
  ...(settings?.copy_emails ?? []),
  ...(settings?.whatsapp?.recipients ?? []),
];

/** The content of a contract for use in another one, without anybody's name, address or answers. */
export const withoutPeople = (spec: Spec): Spec => ({
  ...structuredClone(spec),
  ...(spec.delivery_settings && { delivery_settings: withoutCopies(spec.delivery_settings) }),
  prefill: {},
  recipients: spec.recipients.map((recipient) => ({ ...recipient, name: '', email: '' })),
});
