import { asList, asNumber, asRecord, asText, texts } from '../../../screens/host/index.ts';
import { numberOrNone } from './records.ts';

interface Captured {
  conversations: number;
  with_lead: number;
  /** The share of conversations with a lead, from 0 to 1. Undefined without conversations. */
  capture_rate?: number;
}

interface Period extends Captured {
  /** `start` and `end` are days in UTC. */
  start: string;
  end: string;
}

export interface Day {
  day: string;
  conversations: number;
  with_lead: number;
}

/** Conversations that brought no lead and ended in the same step. */
export interface LastPosition {
  profile_id: string;
  profile_name: string;
  revision_id: string;
  node: string;
  node_title: string;
  state: string;
  conversations: number;
  example_run_id: string;
}

interface Rejections {
  reason: string;
  turns: number;
  conversations: number;
  example_run_id: string;
}

export interface LeadMetrics extends Period {
  turns: number;
  daily: Day[];
  previous?: Period;
  diagnostics: {
    funnel: { initialized?: number; with_turn?: number; with_lead?: number };
    last_positions: LastPosition[];
    rejections: Rejections[];
  };
  revisions: { profile_id: string; revision_id: string; conversations: number; with_lead: number }[];
}

interface Suggestion {
  finding: string;
  evidence: string;
  proposed_change: string;
  experiment: string;
}

export interface ImprovementAdvice {
  /** The version of the agent that was analyzed. */
  base_version?: number;
  advice: { summary: string; suggestions: Suggestion[] };
}

function readPeriod(value: unknown): Period {
  const period = asRecord(value);
  return {
    start: asText(period.start),
    end: asText(period.end),
    conversations: asNumber(period.conversations),
    with_lead: asNumber(period.with_lead),
    capture_rate: numberOrNone(period.capture_rate),
  };
}

export function readMetrics(answer: unknown): LeadMetrics {
  const metrics = asRecord(answer);
  const diagnostics = asRecord(metrics.diagnostics);
  const funnel = asRecord(diagnostics.funnel);
  return {
    ...readPeriod(answer),
    turns: asNumber(metrics.turns),
    daily: asList(metrics.daily).map((value) => {
      const day = asRecord(value);
      return {
        day: asText(day.day),
        conversations: asNumber(day.conversations),
        with_lead: asNumber(day.with_lead),
      };
    }),
    previous: metrics.previous ? readPeriod(metrics.previous) : undefined,
    diagnostics: {
      funnel: {
        initialized: numberOrNone(funnel.initialized),
        with_turn: numberOrNone(funnel.with_turn),
        with_lead: numberOrNone(funnel.with_lead),
      },
      last_positions: asList(diagnostics.last_positions).map((value) => {
        const group = asRecord(value);
        return {
          ...texts(group, 'profile_id', 'profile_name', 'revision_id', 'node', 'node_title', 'state'),
          ...texts(group, 'example_run_id'),
          conversations: asNumber(group.conversations),
        };
      }),
      rejections: asList(diagnostics.rejections).map((value) => {
        const group = asRecord(value);
        return {
          reason: asText(group.reason),
          turns: asNumber(group.turns),
          conversations: asNumber(group.conversations),
          example_run_id: asText(group.example_run_id),
        };
      }),
    },
    revisions: asList(metrics.revisions).map((value) => {
      const cohort = asRecord(value);
      return {
        profile_id: asText(cohort.profile_id),
        revision_id: asText(cohort.revision_id),
        conversations: asNumber(cohort.conversations),
        with_lead: asNumber(cohort.with_lead),
      };
    }),
  };
}

export function readAdvice(answer: unknown): ImprovementAdvice {
  const { base_version, advice } = asRecord(answer);
  const { summary, suggestions } = asRecord(advice);
  return {
    base_version: numberOrNone(base_version),
    advice: {
      summary: asText(summary),
      suggestions: asList(suggestions).map((value) =>
        texts(value, 'finding', 'evidence', 'proposed_change', 'experiment'),
      ),
    },
  };
}
