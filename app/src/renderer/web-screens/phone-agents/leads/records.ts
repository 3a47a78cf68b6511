import { asList, asNumber, asRecord, asText, texts } from '../../../screens/host/index.ts';
import { readFacts, type Facts } from '../activity/records.ts';

/** What the business has decided about a lead. */
export interface FollowUp {
  status: string;
  next_step: string;
  /** When the next step is due, as an instant; empty if there is no date. */
  due_at: string;
  notes: string;
}

interface LeadRating {
  criterion_id: string;
  rating: string;
  reason: string;
  /** Keys of the facts on which the rating is based. */
  evidence_fields: string[];
}

export interface AssessmentResult {
  /** Undefined if too little is known for a score. */
  score?: number;
  /** The share of criteria that could be judged, in percent. */
  coverage: number;
  summary: string;
  /** Kept as received, since rubrics are compared as text. */
  rubric: { criteria?: { id: string; title: string }[] };
  ratings: LeadRating[];
  missing_information: string[];
  next_step: string;
}

interface LeadAssessment {
  id: string;
  created_at: string;
  /** The revision whose criteria were used, or "draft:" and the version of the saved draft. */
  revision_id: string;
  result: AssessmentResult;
}

export interface VoiceLead extends FollowUp {
  id: string;
  profile_id: string;
  profile_name: string;
  run_id: string;
  simulated: boolean;
  facts: Facts;
  field_labels: Facts;
  work_version: number;
  /** Newest first. */
  assessments: LeadAssessment[];
  changes: { version: number; created_at: string; change: FollowUp }[];
  created_at: string;
}

export type Queue = 'all' | 'overdue' | 'today' | 'unplanned' | 'open';

export interface LeadList {
  leads: VoiceLead[];
  total: number;
  /** Where the next page starts; undefined on the last page. */
  next_offset?: number;
  summary: Record<Queue, number | undefined>;
  stages: Record<string, number>;
}

interface LeadsFile {
  csv: string;
  filename: string;
  rows: number;
}

export const numberOrNone = (value: unknown) => (typeof value === 'number' ? value : undefined);

const readFollowUp = (value: unknown): FollowUp => {
  const work = asRecord(value);
  return {
    status: asText(work.status) || 'new',
    ...texts(work, 'next_step', 'due_at', 'notes'),
  };
};

function readAssessment(value: unknown): LeadAssessment {
  const { result } = asRecord(value);
  const found = asRecord(result);
  return {
    ...texts(value, 'id', 'created_at', 'revision_id'),
    result: {
      score: numberOrNone(found.score),
      coverage: asNumber(found.coverage),
      summary: asText(found.summary),
      rubric: asRecord(found.rubric),
      ratings: asList(found.ratings).map((one) => {
        const rating = asRecord(one);
        return {
          criterion_id: asText(rating.criterion_id),
          rating: asText(rating.rating),
          reason: asText(rating.reason),
          evidence_fields: asList(rating.evidence_fields).map(asText),
        };
      }),
      missing_information: asList(found.missing_information).map(asText),
      next_step: asText(found.next_step),
    },
  };
}

export function readLead(answer: unknown): VoiceLead {
  const lead = asRecord(answer);
  return {
    ...texts(lead, 'id', 'profile_id', 'profile_name', 'run_id'),
    simulated: lead.simulated === true,
    facts: readFacts(lead.facts),
    field_labels: readFacts(lead.field_labels),
    ...readFollowUp(lead),
    work_version: asNumber(lead.work_version),
    assessments: asList(lead.assessments).map(readAssessment),
    changes: asList(lead.changes).map((value) => {
      const change = asRecord(value);
      return {
        version: asNumber(change.version),
        created_at: asText(change.created_at),
        change: readFollowUp(change.change),
      };
    }),
    created_at: asText(lead.created_at),
  };
}

export function readLeadList(answer: unknown): LeadList {
  const { leads, total, next_offset, summary, stages } = asRecord(answer);
  const counts = asRecord(summary);
  const count = (queue: Queue) => numberOrNone(counts[`${queue}_count`]);
  return {
    leads: asList(leads).map(readLead),
    total: asNumber(total),
    next_offset: numberOrNone(next_offset),
    summary: {
      all: count('all'),
      overdue: count('overdue'),
      today: count('today'),
      unplanned: count('unplanned'),
      open: count('open'),
    },
    stages: Object.fromEntries(
      asList(stages).map((value) => {
        const stage = asRecord(value);
        return [asText(stage.status), asNumber(stage.leads)];
      }),
    ),
  };
}

export function readLeadsFile(answer: unknown): LeadsFile {
  const { csv, filename, rows } = asRecord(answer);
  return { csv: asText(csv), filename: asText(filename) || 'leads.csv', rows: asNumber(rows) };
}
