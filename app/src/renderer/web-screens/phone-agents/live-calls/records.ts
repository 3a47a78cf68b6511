// Reads what the platform answers about the phone calls of a business, during the calls and afterwards.
import { asList, asRecord, asText, texts } from '../../../screens/host/index.ts';
import { readFlow, type VoiceFlowDocument } from '../records.ts';

interface CallFacts {
  active: boolean;
  /** "inbound"; any other value means outgoing. */
  direction: string;
  from_number: string;
  to_number: string;
  test: boolean;
  status: string;
  /** Whether the phone provider has yet to report the final status. */
  status_pending: boolean;
}

export interface LiveCallSummary extends CallFacts {
  call_id: string;
  profile_name: string;
}

/** How far a call has come: its step, the details collected, and the caller's own words for each. */
export interface CallState {
  node: string;
  facts: Record<string, string>;
  evidence: Record<string, string>;
}

export interface LiveCallTurn {
  version: string;
  created_at: string;
  /** The caller's words. */
  input: string;
  /** What the agent was told to say. */
  speech: string;
  state: CallState;
  rejected: boolean;
  rejection: string;
  trace: { from: string; path: string[] };
  topic: string;
  receiptId: string;
  /** What a tool returned, and what it was sent. */
  service: unknown;
  service_input: unknown;
}

export interface CallTransportEvent {
  stage: string;
  created_at: string;
}

export interface LiveCallDetail {
  /** Changes with each turn of the call. */
  version: string;
  /** The flow as it was when the call began. */
  document: VoiceFlowDocument;
  state: CallState;
  turns: LiveCallTurn[];
  call: CallFacts;
  transport: CallTransportEvent[];
}

export const otherParty = ({ direction, from_number, to_number }: CallFacts) =>
  direction === 'inbound' ? from_number : to_number;

function readFacts(value: unknown): CallFacts {
  const record = asRecord(value);
  return {
    active: record.active === true,
    ...texts(record, 'direction', 'from_number', 'to_number', 'status'),
    test: record.test === true,
    status_pending: record.status_pending === true,
  };
}

export function readLiveCalls(answer: unknown) {
  const { calls, has_more } = asRecord(answer);
  return {
    calls: asList(calls).map((value): LiveCallSummary => ({
      ...readFacts(value),
      call_id: asText(asRecord(value).call_id),
      profile_name: asText(asRecord(value).profile_name),
    })),
    hasMore: has_more === true,
  };
}

const textsOf = (value: unknown) =>
  Object.fromEntries(Object.entries(asRecord(value)).map(([key, text]) => [key, asText(text)]));

function readState(value: unknown): CallState {
  const { node, facts, evidence } = asRecord(value);
  return { node: asText(node), facts: textsOf(facts), evidence: textsOf(evidence) };
}

function readTurn(value: unknown): LiveCallTurn {
  const record = asRecord(value);
  const { from, path } = asRecord(record.trace);
  return {
    ...texts(record, 'version', 'created_at', 'input', 'speech', 'rejection', 'topic'),
    state: readState(record.state),
    rejected: record.rejected === true,
    trace: { from: asText(from), path: asList(path).map(asText) },
    receiptId: asText(asRecord(record.receipt).id),
    service: record.service,
    service_input: record.service_input,
  };
}

export function readCallDetail(answer: unknown): LiveCallDetail {
  const { version, document, state, turns, call, transport } = asRecord(answer);
  return {
    version: asText(version),
    document: readFlow(document),
    state: readState(state),
    turns: asList(turns).map(readTurn),
    call: readFacts(call),
    transport: asList(transport).map((event) => ({
      stage: asText(asRecord(event).stage),
      created_at: asText(asRecord(event).created_at),
    })),
  };
}
