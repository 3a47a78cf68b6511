// Facts about a contract for the views: who signs, how far it is, which files there are, and what was answered.
import { answerOf, fieldFacts } from '../../../shared/contract-fields.ts';
import { cardTone } from './code-names.ts';
import { day, dayTime, relative } from './dates.ts';
import type { Contract, Field, Recipient, Values } from './records.ts';
import { t } from './words.ts';

export const signers = ({ spec }: Pick<Contract, 'spec'>) =>
  spec.recipients.filter(({ role }) => role !== 'cc');

const signedName = ({ signatures }: Contract, { id }: Recipient) => signatures[id]?.signer_name ?? '';

export const signerName = (contract: Contract, recipient: Recipient): string =>
  recipient.name ||
  signedName(contract, recipient) ||
  recipient.email ||
  recipient.slot_label ||
  t('Personal signer link');

export const knownNames = (contract: Contract): string[] =>
  signers(contract)
    .map((recipient) => recipient.name || signedName(contract, recipient) || recipient.email)
    .filter(Boolean);

const earliest = (times: string[]) => times.filter(Boolean).sort()[0] ?? '';

export function progress(contract: Contract) {
  const people = signers(contract);
  const { recipient_progress, signatures, events, status, created_at, completed_at } = contract;
  const signed = people.filter(({ id }) => id in signatures);
  const sent = events.find(({ kind }) => kind === 'sent')?.at;
  return {
    total: people.length,
    signed: signed.length,
    opened:
      signed.length > 0 ||
      recipient_progress.some(
        ({ opened_at, state }) => opened_at || state === 'opened' || state === 'signed',
      ),
    sentAt: sent ?? (status === 'draft' ? '' : created_at),
    openedAt: earliest(recipient_progress.map(({ opened_at }) => opened_at)),
    signedAt:
      signed
        .map(({ id }) => signatures[id]?.at ?? '')
        .sort()
        .at(-1) ?? '',
    completedAt: completed_at,
  };
}

/** What the card at the top of an opened contract shows. */
export function statusFacts(contract: Contract) {
  const facts = progress(contract);
  const people = signers(contract);
  const name = people.length === 1 ? signerName(contract, people[0]!) : '';
  const { expires_at, status } = contract;

  const waiting = () => [
    name
      ? t('Waiting for {name} to sign.', { name })
      : t('{done} of {total} have signed.', { done: facts.signed, total: facts.total }),
    !facts.opened
      ? t('The document has not been opened yet.')
      : facts.openedAt
        ? t('The document was opened {when}.', { when: relative(facts.openedAt) })
        : t('The document has been opened.'),
    ...(expires_at ? [t('The link is valid until {date}.', { date: day(expires_at) })] : []),
  ];
  const date = dayTime(facts.signedAt || facts.completedAt);
  const told: Record<string, () => string[]> = {
    draft: () => [t('Draft. Not sent for signature yet.')],
    sent: waiting,
    in_progress: waiting,
    finalizing: () => [t('All signatures are in. The signed document is being prepared.')],
    completed: () => [
      name ? t('Signed by {name}, {date}.', { name, date }) : t('Signed by everyone, {date}.', { date }),
    ],
    expired: () => [
      t('The request expired, {date}. The document was not signed.', { date: day(expires_at) }),
    ],
    declined: () => [t('The recipient declined to sign.')],
    voided: () => [t('The request was voided. Earlier links no longer work.')],
  };
  const lines = Object.hasOwn(told, status) ? told[status]!() : [];
  return { tone: cardTone(status), lines, facts };
}

export function contractFiles({ artifacts, documents }: Contract) {
  const ofKind = (kind: string) => artifacts.filter((file) => file.kind === kind);
  return {
    signed: ofKind('signed'),
    originals: Object.values(documents),
    audit: ofKind('audit'),
    other: artifacts.filter(({ kind }) => kind !== 'signed' && kind !== 'audit'),
  };
}

export const shownField = ({ condition }: Pick<Field, 'condition'>, values: Values) =>
  !condition || values[condition.field_id] === condition.equals;

export interface AnswerRow {
  id: string;
  label: string;
  kind: 'check' | 'signature' | 'date' | 'text';
  text: string;
  image: string;
  ltr: boolean;
}

/** The answers of one recipient, in reading order. */
export function answers(
  { spec, signatures }: Contract,
  { id }: Recipient,
): { signed: boolean; rows: AnswerRow[] } {
  const signature = signatures[id];
  const values = signature?.values ?? spec.prefill ?? {};
  const place = ({ document_id, page, y, x }: Field) => [
    spec.documents.indexOf(document_id),
    page,
    Math.round(y * 60),
    x,
  ];
  const rows = spec.fields
    .filter((field) => field.recipient_id === id && shownField(field, values))
    .sort((one, other) => compareInOrder(place(one), place(other)))
    .flatMap((field) => answerRow(field, values[field.id]) ?? []);
  return { signed: !!signature, rows };
}

export function compareInOrder(one: number[], other: number[]): number {
  const at = one.findIndex((part, index) => part !== other[index]);
  return at < 0 ? 0 : one[at]! - other[at]!;
}

function answerRow({ id, label, type }: Field, value: unknown): AnswerRow | undefined {
  if (value === undefined || value === null || value === '' || value === false) return undefined;
  const row = { id, label, text: '', image: '', ltr: fieldFacts(type)?.isLeftToRight === true };
  const answer = answerOf(type);
  if (answer === 'tick') return { ...row, kind: 'check' };
  if (typeof value === 'object') {
    const { method, image, name, text } = value as Record<string, string | undefined>;
    if (answer === 'signature' && method === 'drawn')
      return { ...row, kind: 'signature', image: image ?? '' };
    if (answer === 'signature') return { ...row, kind: 'signature', text: name || text || '' };
    return name ? { ...row, kind: 'text', text: name } : undefined;
  }
  return { ...row, kind: answer === 'date' ? 'date' : 'text', text: String(value) };
}
