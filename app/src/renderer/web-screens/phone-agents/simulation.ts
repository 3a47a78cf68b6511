// A written test conversation with the agent. The editor keeps its state, since the canvas marks the current step.
import { asList, asNumber, asRecord, asText } from '../../screens/host/index.ts';
import { readFlow, type VoiceFlowDocument } from './records.ts';

export interface RunState {
  /** The id of the current step. */
  node: string;
  status: 'active' | 'completed';
  /** The collected details, by field key. */
  facts: Record<string, unknown>;
}

export interface RunMessage {
  role: 'user' | 'assistant';
  content: string;
  /** Set if the agent saved the caller's request with this answer. */
  receipt?: { id: string };
}

export interface SimulationRun {
  id: string;
  /** Grows with every turn. A new turn names the version that it follows. */
  version: number;
  mode: string;
  /** The flow as it was when the conversation began. */
  document: VoiceFlowDocument;
  state: RunState;
  transcript: RunMessage[];
  /** The message that the owner is typing. */
  typed?: string;
}

export function readRunState(value: unknown): RunState {
  const state = asRecord(value);
  return {
    node: asText(state.node),
    status: state.status === 'completed' ? 'completed' : 'active',
    facts: asRecord(state.facts),
  };
}

export function readSimulation(answer: unknown): SimulationRun {
  const run = asRecord(answer);
  return {
    id: asText(run.id),
    version: asNumber(run.version),
    mode: asText(run.mode),
    document: readFlow(run.document),
    state: readRunState(run.state),
    transcript: asList(run.history).map((one) => {
      const { role, content } = asRecord(one);
      return { role: role === 'user' ? 'user' : 'assistant', content: asText(content) };
    }),
  };
}
