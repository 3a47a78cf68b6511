import { asList, asNumber, asRecord, asText, texts } from '../../../screens/host/index.ts';
import type { VoiceFlowDocument } from '../records.ts';
import { readRunState, type RunState } from '../simulation.ts';

/** Where a conversation took place. */
export type Source = 'phone' | 'simulation';

/** The details that a caller has confirmed, by the key of the flow's field. */
export type Facts = Record<string, string>;

interface SourceFigures {
  conversations: number;
  saved: number;
  ended_without_request: number;
  unfinished: number;
}

/** What a caller asked for, as the agent saved it, with the status that the owner gives it. */
export interface FlowRequest {
  id: string;
  run_id: string;
  kind: string;
  facts: Facts;
  status: string;
  simulated: boolean;
  created_at: string;
  work_version: number;
}

interface RunRow {
  id: string;
  mode: string;
  created_at: string;
  turns: number;
  outcome: string;
}

/** The results of an agent's 100 latest conversations. */
export interface FlowActivity {
  metrics: Record<Source, SourceFigures>;
  requests: FlowRequest[];
  runs: RunRow[];
}

interface Said {
  role: 'user' | 'assistant';
  content: string;
}

interface Receipt {
  id: string;
  simulated: boolean;
}

interface TurnState extends RunState {
  facts: Facts;
  /** The caller's own words behind each fact. */
  evidence: Facts;
}

export interface TurnAnswer {
  /** The conversation's version after this turn. */
  version: number;
  state: TurnState;
  speech: string;
  receipt?: Receipt;
  trace?: { from: string; path: string[] };
  /** Why the language model's decision in this turn wasn't carried out, such as "model_timeout". */
  rejection?: string;
}

/** One conversation in which the platform follows an agent's flow, by phone or in writing. */
export interface FlowRun {
  id: string;
  version: number;
  mode: string;
  created_at: string;
  /** The flow, kept exactly as received, since it is compared as text with the one that is being edited. */
  document: VoiceFlowDocument;
  state: TurnState;
  /** The agent's first words, then for each turn a message of the caller's and the agent's answer. */
  history: Said[];
  events: { version: number; result: TurnAnswer }[];
}

export const readFacts = (value: unknown): Facts =>
  Object.fromEntries(Object.entries(asRecord(value)).map(([key, fact]) => [key, factText(fact)]));

const factText = (fact: unknown) =>
  Array.isArray(fact) ? fact.map(asText).join(', ') : typeof fact === 'boolean' ? String(fact) : asText(fact);

function readRequest(value: unknown): FlowRequest {
  const request = asRecord(value);
  return {
    ...texts(request, 'id', 'run_id', 'kind', 'created_at'),
    facts: readFacts(request.facts),
    status: asText(request.status) || 'new',
    simulated: request.simulated === true,
    work_version: asNumber(request.work_version),
  };
}

function readFigures(value: unknown): SourceFigures {
  const figures = asRecord(value);
  return {
    conversations: asNumber(figures.conversations),
    saved: asNumber(figures.saved),
    ended_without_request: asNumber(figures.ended_without_request),
    unfinished: asNumber(figures.unfinished),
  };
}

export function readActivity(answer: unknown): FlowActivity {
  const { metrics, requests, runs } = asRecord(answer);
  const { phone, simulation } = asRecord(metrics);
  return {
    metrics: { phone: readFigures(phone), simulation: readFigures(simulation) },
    requests: asList(requests).map(readRequest),
    runs: asList(runs).map((value) => {
      const run = asRecord(value);
      return {
        ...texts(run, 'id', 'mode', 'created_at', 'outcome'),
        turns: asNumber(run.turns),
      };
    }),
  };
}

function readState(value: unknown): TurnState {
  const { facts, evidence } = asRecord(value);
  return { ...readRunState(value), facts: readFacts(facts), evidence: readFacts(evidence) };
}

export function readTurn(value: unknown): TurnAnswer {
  const turn = asRecord(value);
  const [receipt, trace] = [asRecord(turn.receipt), asRecord(turn.trace)];
  return {
    version: asNumber(turn.version),
    state: readState(turn.state),
    speech: asText(turn.speech),
    receipt: turn.receipt ? { id: asText(receipt.id), simulated: receipt.simulated === true } : undefined,
    trace: turn.trace ? { from: asText(trace.from), path: asList(trace.path).map(asText) } : undefined,
    rejection: turn.rejected === true ? asText(turn.rejection) || 'rejected' : undefined,
  };
}

export function readRun(answer: unknown): FlowRun {
  const run = asRecord(answer);
  return {
    ...texts(run, 'id', 'mode', 'created_at'),
    version: asNumber(run.version),
    document: run.document as VoiceFlowDocument,
    state: readState(run.state),
    history: asList(run.history).map((value) => {
      const { role, content } = asRecord(value);
      return { role: role === 'user' ? 'user' : 'assistant', content: asText(content) };
    }),
    events: asList(run.events).map((value) => {
      const event = asRecord(value);
      return { version: asNumber(event.version), result: readTurn(event.result) };
    }),
  };
}
