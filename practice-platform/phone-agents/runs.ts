// Conversations with voice agents: beginning them, adding turns, and what they have saved.
import { randomUUID } from 'node:crypto';
import { Refusal } from '../server/routes.ts';
import { beginning, takeTurn } from './flow-engine.ts';
import {
  timeOf,
  type FlowDocument,
  type Lead,
  type Profile,
  type Run,
  type Turn,
  type TurnResult,
  type VoiceWork,
} from './records.ts';

interface Begun {
  mode: Run['mode'];
  /** The published revision for calls. If missing, the saved draft is used, as in a simulation. */
  revision?: { id: string; document: FlowDocument };
  at?: number;
}

export function beginRun(work: VoiceWork, profile: Profile, { mode, revision, at }: Begun): Run {
  const { id, document } = revision ?? { id: `draft:${profile.version}`, document: profile.draft };
  const run: Run = {
    id: `run-${randomUUID()}`,
    owner: work.owner,
    business_id: profile.business_id,
    profile_id: profile.id,
    revision_id: id,
    mode,
    created_at: timeOf(at),
    document,
    state: beginning(document),
    history: [{ role: 'assistant', content: document.greeting }],
    events: [],
  };
  work.runs.unshift(run);
  return run;
}

interface Said {
  message: string;
  /** A repeated request gets the same answer and counts once. */
  requestId?: string;
  at?: number;
  /** The failure to simulate instead of an answer. */
  rejection?: string;
  /** Answers messages that ask for one of the agent's capabilities. */
  serve?(run: Run, message: string): Pick<TurnResult, 'speech' | 'service' | 'service_input'> | undefined;
}

export function speak(work: VoiceWork, run: Run, said: Said): Turn {
  const { message, requestId = randomUUID(), at, rejection, serve } = said;
  const known = run.events.find(({ request_id }) => request_id === requestId);
  if (known) return known;
  if (run.state.status !== 'active') throw new Refusal(409, { code: 'conversation_over' });
  const isFirst = run.events.every(({ result }) => result.rejected);
  const served = serve?.(run, message);
  const result: TurnResult = served
    ? { ...served, state: run.state, rejected: false }
    : takeTurn({
        ...{ document: run.document, state: run.state, message, rejection, isFirst },
        save: (kind, facts) => {
          const lead = newLead(run, kind, facts, at);
          work.leads.unshift(lead);
          return { id: lead.id, simulated: run.mode === 'simulation' };
        },
      });
  const turn: Turn = {
    version: run.events.length + 1,
    request_id: requestId,
    created_at: timeOf(at),
    input: message,
    result,
  };
  run.events.push(turn);
  run.state = result.state;
  run.history.push({ role: 'user', content: message }, { role: 'assistant', content: result.speech });
  return turn;
}

const newLead = (run: Run, kind: string, facts: Lead['facts'], at?: number): Lead => ({
  ...{ id: `lead-${randomUUID()}`, run, kind, facts: { ...facts }, created_at: timeOf(at) },
  ...{ status: 'new', next_step: '', due_at: '', notes: '' },
  ...{ work_version: 1, assessments: [], changes: [] },
});

export function outcomeOf({ state, events }: Run) {
  if (events.some(({ result }) => result.receipt)) return 'saved';
  return state.status === 'completed' ? 'ended_without_request' : 'unfinished';
}
