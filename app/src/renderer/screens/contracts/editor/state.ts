// The contract in the editor, the checks before it is saved, and what changes when documents and fields are added or
// removed.
import type { JSONContent } from '@tiptap/core';
import { isEmail } from '../../../shared/mailbox.ts';
import type {
  ContractFile,
  DeliveryDefaults,
  Field,
  LibraryItem,
  Placed,
  Recipient,
  Spec,
} from '../records.ts';
import { below } from '../pages/geometry.ts';
import { LANGS } from '../code-names.ts';

type Mode = 'new' | 'edit' | 'copy' | 'template' | 'template-edit';

interface WhatsAppChoices {
  /** The sender number for which these choices were read. */
  for: string;
  senders: { phone_number_id: string; display_phone: string; can_send: boolean }[];
  templates: { name: string; language: string }[];
  error?: unknown;
}

/** An agreement that is being written, until it has become a document. */
interface Writing {
  title: string;
  text?: JSONContent;
}

/** The state of the editor. It is plain data, so that it can be stored while the owner is elsewhere. */
export interface Editor {
  /** The workspace in which the editor was opened. */
  wid: string;
  mode: Mode;
  spec: Spec;
  /** The draft on the platform; null before the first save. */
  saved: { id: string; revision: number } | null;
  template: { id: string; name: string; revision: number } | null;
  docs: ContractFile[];
  step: 'prepare' | 'delivery';
  /** The id of the selected field; `annotation` is that of the selected picture or link. Empty if none is selected. */
  selected: string;
  annotation: string;
  placeType: string;
  assignee: string;
  /** In days: the time to sign, and the time between reminders. Used for sending, and not part of the contract. */
  expiry: number;
  reminders: number;
  /** Sent with each save, so that a repeated save doesn't make a second draft. */
  key: string;
  /** Rises with each edit, so that an edit made during a save counts as unsaved. */
  edits: number;
  savedEdits: number;
  /** The contract as it was last saved, as text. If the contract's text is different now, there are unsaved changes. */
  savedText: string;
  contacts: LibraryItem[] | null;
  advancedOpen: boolean;
  waChoices: WhatsAppChoices | null;
  waOpen: boolean;
  writing?: Writing;
}

export const newId = () => crypto.randomUUID().replaceAll('-', '');

export const isDirty = ({ edits, savedEdits, savedText, spec, writing }: Editor) =>
  !!writing || (edits !== savedEdits && textOf(spec) !== savedText);

/** The contract as a text for comparing. An empty list counts like a missing one. */
export const textOf = (spec: Spec) =>
  JSON.stringify(spec, (_, value) => (Array.isArray(value) && !value.length ? undefined : value));

export function blankSpec(language: string, defaults: DeliveryDefaults = {}): Spec {
  return {
    title: '',
    message: '',
    language: Object.hasOwn(LANGS, language) ? language : 'en',
    signing_options: structuredClone(
      defaults.signing_options ?? { authentication: 'link', email_invitation: false },
    ),
    delivery_settings: structuredClone(
      defaults.delivery_settings ?? { copy_emails: [], signer_email_copy: false },
    ),
    documents: [],
    recipients: [newRecipient(1)],
    fields: [],
  };
}

export const newRecipient = (order: number): Recipient => ({
  id: newId(),
  name: '',
  email: '',
  role: 'signer',
  order,
});

export function newEditor(wid: string, mode: Mode, spec: Spec, docs: ContractFile[] = []): Editor {
  return {
    wid,
    mode,
    spec,
    docs: docs.filter(({ id }) => spec.documents.includes(id)),
    saved: null,
    template: null,
    step: 'prepare',
    selected: '',
    annotation: '',
    placeType: 'signature',
    assignee: fillers(spec)[0]?.id ?? '',
    expiry: 30,
    reminders: 3,
    key: newId(),
    edits: 0,
    savedEdits: 0,
    savedText: textOf(spec),
    contacts: null,
    advancedOpen: false,
    waChoices: null,
    waOpen: false,
  };
}

/** Recipients who can have fields. */
export const fillers = ({ recipients }: Spec) => recipients.filter(({ role }) => role !== 'cc');

/** Whether recipients get mails: an invitation, or a code. */
const usesMail = ({ signing_options: options }: Spec) =>
  options?.authentication !== 'link' || options.email_invitation !== false;

const isNumberWithCountry = (number: string) => /^\+?[\d\s()-]{7,20}$/.test(number);

/** The code of the first thing that is missing or wrong; empty if there is none. */
export function editorErrors(spec: Spec): string {
  if (!spec.title.trim()) return 'title_required';
  if (!spec.documents.length) return 'documents_required';
  if (!spec.recipients.length) return 'recipients_required';
  const addresses = new Set<string>();
  for (const { name, email, role } of spec.recipients) {
    const isReached = usesMail(spec) || role === 'cc';
    const address = email.trim().toLowerCase();
    if (isReached && !name.trim()) return 'duplicate_or_unnamed_recipient';
    if (isReached && !address) return 'invalid_email';
    if (address && !isEmail(address)) return 'invalid_email';
    if (address && addresses.has(address)) return 'duplicate_or_unnamed_recipient';
    addresses.add(address);
  }
  if (spec.fields.some(({ review_status }) => review_status === 'pending')) return 'field_review_required';
  const { copy_emails = [], whatsapp } = spec.delivery_settings ?? {};
  if (!copy_emails.every(isEmail)) return 'invalid_delivery_settings';
  if (whatsapp) {
    const { phone_number_id, template_name, recipients } = whatsapp;
    const isComplete = phone_number_id && template_name && recipients.length;
    if (!isComplete || !recipients.every(isNumberWithCountry)) return 'invalid_delivery_settings';
  }
  const isBadLink = spec.annotations?.some(({ type, url = '' }) => type === 'link' && !isSafeLink(url));
  return isBadLink ? 'annotation_invalid' : '';
}

const isSafeLink = (url: string) => /^https:\/\/\S+$/i.test(url);

/** Adds an uploaded or written document at the end. A contract without a title gets the name of the document. */
export function addDocument(editor: Editor, file: ContractFile) {
  const { spec } = editor;
  editor.docs = [...editor.docs.filter(({ id }) => id !== file.id), file];
  spec.title ||= file.name
    .replace(/\.[^.]+$/, '')
    .trim()
    .slice(0, 200);
  spec.documents = [...spec.documents.filter((id) => id !== file.id), file.id];
  editor.edits++;
}

export const documentsOf = ({ spec, docs }: Editor) =>
  spec.documents.flatMap((id) => docs.find((file) => file.id === id) ?? []);

/** The fields that need one of the fields in `gone`: they reuse its answer, or its answer decides whether they show. */
const dependentsOf = ({ fields }: Spec, gone: ReadonlySet<string>) =>
  fields.filter(
    ({ id, linked_to, condition }) =>
      !gone.has(id) && ((linked_to && gone.has(linked_to)) || (condition && gone.has(condition.field_id))),
  );

/** Removes a document with everything on it. Returns the code of what prevents that, else an empty text. */
export function removeDocument(editor: Editor, document: string): string {
  const { spec } = editor;
  const isThere = ({ document_id }: Placed) => document_id === document;
  const gone = new Set(spec.fields.filter(isThere).map(({ id }) => id));
  if (dependentsOf(spec, gone).length) return 'field_has_dependents';
  spec.documents = spec.documents.filter((id) => id !== document);
  spec.fields = spec.fields.filter((field) => !isThere(field));
  if (spec.annotations) spec.annotations = spec.annotations.filter((one) => !isThere(one));
  if (gone.has(editor.selected)) editor.selected = '';
  editor.edits++;
  return '';
}

/** Adds a copy below the field, with an answer of its own. */
export function duplicateField(editor: Editor, field: Field) {
  const { linked_to: _link, ...copy } = structuredClone(field);
  const made = { ...copy, id: newId(), y: below(field) };
  editor.spec.fields.push(made);
  editor.selected = made.id;
}

/** Removes a field. Returns the code of what prevents the removal, else an empty text. */
export function removeField(editor: Editor, field: Field): string {
  const { spec } = editor;
  if (dependentsOf(spec, new Set([field.id])).length) return 'field_has_dependents';
  spec.fields = spec.fields.filter((one) => one !== field);
  editor.selected = '';
  return '';
}

/** Turns what was detected on a page into fields for review. Returns none if the document was removed meanwhile. */
export function suggestedFields(
  editor: Editor,
  document: string,
  page: number,
  found: Record<string, unknown>[],
): Field[] {
  const { spec, assignee } = editor;
  if (!spec.documents.includes(document)) return [];
  const taken = new Set(spec.fields.map(({ id }) => id));
  return found.map((entry) => {
    const wanted = typeof entry.id === 'string' ? entry.id : '';
    const id = wanted && !taken.has(wanted) ? wanted : newId();
    taken.add(id);
    return {
      required: true,
      ...entry,
      id,
      document_id: document,
      page,
      recipient_id: spec.recipients.some((one) => one.id === entry.recipient_id)
        ? entry.recipient_id
        : assignee,
      review_status: 'pending',
    } as Field;
  });
}
