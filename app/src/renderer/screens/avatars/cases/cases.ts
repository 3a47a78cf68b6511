// Every conversation in which an avatar collected something is a case, with the owner's own review of it.
import { localTimeZone, toLocalInput } from '../../../../shared/zoned-time.ts';
import { csvFile } from '../../../shared/csv.ts';
import { instantOf, serverMs } from '../../../shared/platform-time.ts';
import { searchable } from '../../../words/searchable.ts';
import { asList, asNumber, asRecord, asText } from '../../host/index.ts';
import { entriesOf, valueText } from '../activity/values.ts';
import { t, word } from '../words.ts';

export const reviewStates = ['new', 'in_progress', 'qualified', 'closed'] as const;
export const caseFilters = ['all', 'needsAttention', 'overdue', 'withContact', ...reviewStates] as const;
export type CaseFilter = (typeof caseFilters)[number];

export interface Review {
  status: string;
  note: string;
  /** When the owner wants to get back to the visitor, in UTC; empty if no time is set. */
  followUpAt: string;
  /** Sent with each save, so that the platform notices if there is a newer review. */
  revision: number;
}

export interface Case {
  id: string;
  latestAt: string;
  summary: string;
  captures: { data: Record<string, unknown>; labels: Record<string, unknown> }[];
  failures: number;
  needsAttention: boolean;
  hasContact: boolean;
  actions: number;
  review: Review;
}

export interface Report {
  cases: Case[];
  totals: { cases: number; contacts: number; failures: number; needsAttention: number };
  /** Whether the true figures may be higher than those in this report. */
  isPartial: boolean;
  /** Some contacts are in an older format, which `totals.contacts` leaves out. */
  hasLegacyContacts: boolean;
  daily: { date: string; actions: number }[];
}

export function readReview(value: unknown): Review {
  const { status, note, follow_up_at, revision } = asRecord(value);
  return {
    status: asText(status) || 'new',
    note: asText(note),
    followUpAt: asText(follow_up_at),
    revision: asNumber(revision),
  };
}

function readCase(value: unknown): Case {
  const told = asRecord(value);
  return {
    id: asText(told.conversation_id),
    latestAt: asText(told.latest_at),
    summary: asText(told.summary),
    captures: asList(told.captures).map((one) => {
      const { data, fields } = asRecord(one);
      return { data: asRecord(data), labels: asRecord(fields) };
    }),
    failures: asNumber(told.failures),
    needsAttention: !!told.needs_attention,
    hasContact: !!told.contact,
    actions: asNumber(told.actions),
    review: readReview(told.review),
  };
}

export function readReport(answer: unknown): Report {
  const { cases, totals, partial, legacy_captures, daily } = asRecord(answer);
  const figures = asRecord(totals);
  return {
    cases: asList(cases).map(readCase),
    totals: {
      cases: asNumber(figures.cases),
      contacts: asNumber(figures.contacts),
      failures: asNumber(figures.failures),
      needsAttention: asNumber(figures.needs_attention),
    },
    isPartial: !!partial,
    hasLegacyContacts: asNumber(legacy_captures) > 0,
    daily: asList(daily).map((one) => {
      const { date, actions } = asRecord(one);
      return { date: asText(date), actions: asNumber(actions) };
    }),
  };
}

/** The captured values with the owner's labels. A nested value becomes one text. */
export const capturedIn = ({ captures }: Case): [label: string, text: string][] =>
  captures.flatMap(({ data, labels }) =>
    entriesOf(data, { ...Object.fromEntries(Object.keys(data).map((key) => [key, key])), ...labels }).map(
      ([label, value]): [string, string] => [label, valueText(value)],
    ),
  );

const searched = new WeakMap<Case, string>();

/** The text that a search looks through: labels, values, summary and note. */
function searchedText(one: Case): string {
  const known = searched.get(one);
  if (known !== undefined) return known;
  const text = searchable([...capturedIn(one).flat(), one.summary, one.review.note].join('\n'));
  searched.set(one, text);
  return text;
}

export function passesFilter(one: Case, filter: CaseFilter, now = Date.now()): boolean {
  const { review, needsAttention, failures, hasContact } = one;
  const isOpen = review.status !== 'closed';
  if (filter === 'all') return true;
  if (filter === 'withContact') return hasContact;
  if (filter === 'needsAttention') return isOpen && (needsAttention || failures > 0);
  if (filter === 'overdue') return isOpen && !!review.followUpAt && serverMs(review.followUpAt) <= now;
  return review.status === filter;
}

export function casesShown(cases: readonly Case[], query: string, filter: CaseFilter, now = Date.now()) {
  const wanted = searchable(query.trim());
  return cases.filter((one) => passesFilter(one, filter, now) && searchedText(one).includes(wanted));
}

export const stateWord = (status: string) => word(`a:operationsCopy.${status}`);

/** A table file with a column for each label. If a case has several values for a label, the file has only the first. */
export function casesCsv(cases: readonly Case[]): Blob {
  const rows = cases.map((one) => ({ one, captured: capturedIn(one) }));
  const labels = [...new Set(rows.flatMap(({ captured }) => captured.map(([label]) => label)))];
  const head = [
    t('a:operationsCopy.cases'),
    t('a:operationsCopy.from'),
    t('status'),
    t('a:operationsCopy.note'),
    t('a:operationsCopy.followUp'),
    t('summary'),
  ];
  return csvFile([
    [...head, ...labels],
    ...rows.map(({ one: { id, latestAt, review, summary }, captured }) => [
      id,
      latestAt,
      stateWord(review.status),
      review.note,
      review.followUpAt,
      summary,
      ...labels.map((label) => captured.find(([own]) => own === label)?.[1]),
    ]),
  ]);
}

/** A time for a date-and-time field, as the owner's clock shows it. */
export function localDateTime(time: string): string {
  const instant = instantOf(time);
  return instant ? toLocalInput(instant, localTimeZone()) : '';
}

export const utcTime = (local: string) => (local ? new Date(local).toISOString() : '');
