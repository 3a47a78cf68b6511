// A conversation with the flow by typing. The editor keeps it, since the canvas marks its step.
import { asList, asNumber, asRecord, asText } from '../../screens/host/index.ts';
import { readFlow, type VoiceFlowDocument } from './records.ts';

export interface RunState {
  /** The step it is in. */
  node: string;
  status: 'active' | 'completed';
  /** What was collected, by the key of its field. */
  facts: Record<string, unknown>;
}

export interface RunMessage {
  role: 'user' | 'assistant';
  content: string;
  /** The request that this answer has saved. */
  receipt?: { id: string };
}

export interface SimulationRun {
  id: string;
  /** Moves with every turn, which names the one it follows. */
  version: number;
  mode: string;
  /** The flow as it was when the conversation began. */
  document: VoiceFlowDocument;
  state: RunState;
  transcript: RunMessage[];
  /** What the owner is writing in it. */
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
