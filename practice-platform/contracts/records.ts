// Records of the contracts area. Fields that the routes return are named as on the real platform.

interface Box {
  document_id: string;
  page: number;
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Field extends Box {
  id: string;
  type: string;
  recipient_id: string;
  label: string;
  required: boolean;
  options?: string[];
  linked_to?: string;
  condition?: { field_id: string; equals: unknown };
  input_policy?: Record<string, unknown>;
  validation?: string;
  review_status?: string;
  signature_method?: string;
  [more: string]: unknown;
}

interface Annotation extends Box {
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
  role: string;
  order: number;
  slot_label?: string;
}

export interface Spec {
  title: string;
  message: string;
  language: string;
  signing_options: { authentication: string; email_invitation?: boolean; delivery_mode?: string };
  delivery_settings: {
    copy_emails: string[];
    signer_email_copy?: boolean;
    whatsapp?: {
      phone_number_id: string;
      template_name: string;
      template_language: string;
      recipients: string[];
    };
  };
  recipient_experience?: unknown;
  documents: string[];
  recipients: Recipient[];
  fields: Field[];
  annotations?: Annotation[];
  prefill?: Values;
}

export type Values = Record<string, unknown>;

export interface StoredFile {
  id: string;
  workspace_id: string;
  name: string;
  pages: number;
  kind?: string;
  type: string;
  /** Returns the file's content, which is created on first use. */
  bytes: () => Promise<Uint8Array>;
}

export interface Delivery {
  /** Only for a call of a webhook: the state of its latest attempt. */
  sent?: { status: string; last_error: string };
  id: string;
  kind: string;
  channel: string;
  destination: string;
  recipient_id: string;
  status: string;
  error_code: string;
  updated_at: string;
}

interface ContractEvent {
  kind: string;
  at: string;
  actor: string;
  detail: Record<string, unknown>;
}

interface Obligation {
  id: string;
  title: string;
  due_date: string;
  status: string;
  assignee_id: string;
  notes: string;
}

export interface Tracking {
  start_mode: string;
  effective_date: string;
  end_date: string;
  duration_months: number;
  renewal: string;
  notice_days: number;
  reminder_days: number;
  terminated_on: string;
  timezone: string;
  notify_owner: boolean;
  obligations: Obligation[];
}

interface ChangeRequest {
  id: string;
  recipient_id: string;
  message: string;
  status: string;
  response: string;
}

export interface Contract {
  id: string;
  workspace_id: string;
  status: string;
  revision: number;
  spec: Spec;
  created_at: string;
  updated_at: string;
  completed_at: string;
  expires_at: string;
  opened_at: string | null;
  archived: boolean;
  folder: string;
  tags: string[];
  management: { assignee_id: string; follow_up: string; notes: string };
  management_revision: number;
  reminder_days: number;
  reference_code: string;
  signatures: Record<string, { signer_name: string; at: string; values: Values }>;
  openedBy: Record<string, string>;
  events: ContractEvent[];
  deliveries: Delivery[];
  made: StoredFile[];
  requests: ChangeRequest[];
  tracking?: Partial<Tracking>;
  tracking_revision: number;
  password: string;
  /** The valid link of each recipient; earlier ones no longer work. */
  links: Record<string, string>;
  source?: { id: string; revision: number };
  externalRef?: string;
  locked: string[];
  /** Key of the last write, to recognise a repeated one. */
  request_key?: string;
}

interface Revision {
  revision: number;
  name: string;
  spec: Spec;
}

export interface Template extends Revision {
  id: string;
  workspace_id: string;
  archived: boolean;
  versions: Revision[];
  intake: {
    enabled: boolean;
    public_title: string;
    revision: number;
    token: string;
    spec?: Spec;
    template_revision?: number;
  };
}

export interface Workspace {
  id: string;
  name: string;
  business_id: string;
  /** Id of the account that owns the workspace. */
  owner: string;
  members: { email: string; role: string }[];
  defaults?: object;
  defaults_revision: number;
  webhook: { url: string; enabled: boolean; include_values: boolean; secret: string };
  keys: { id: string; name: string; key: string; account: string; revoked_at: string }[];
  assets: { id: string; kind: string; name: string; payload: unknown; revision: number }[];
  clauses: Versioned<{ title: string; category: string; content: string }>[];
  optionLists: Versioned<{ title: string; options: string[] }>[];
}

export type Versioned<Content> = Content & {
  id: string;
  archived: boolean;
  revision: number;
  versions: (Content & { revision: number })[];
};

export const clone = <Value>(value: Value): Value => structuredClone(value);

export const signersOf = ({ recipients }: Spec) => recipients.filter(({ role }) => role !== 'cc');

/** Whether the signer sees the field: its condition, if it has one, is met by these answers. */
export const isAsked = ({ condition }: Field, values: Values) =>
  !condition || values[condition.field_id] === condition.equals;
