// Brings all that the platform reports about the work of the builder (the build room's agent) into one format: events
// of runs, the answer that opens a conversation, and states of jobs.
import { asRecord } from '../../host/index.ts';
import { safeArtifact, safeLink, type Artifact } from './artifact.ts';
import { firstText, reader, text, token, type Fields } from './fields.ts';
import { asksOwner, endsRun, hasEnded, progressOf, resolves, statusOf, type Status } from './status.ts';

export interface RoomEvent {
  /** The platform's id of the event; may be empty. A broken stream is resumed after the last id that came. */
  ownId: string;
  /** `ownId`, or an id made from the event's content, so that repeated events are recognised. */
  id: string;
  type: string;
  status: Status;
  /** The title that the platform gave the event. */
  title: string;
  message: string;
  runId: string;
  conversationId: string;
  capabilityId: string;
  childJobId: string;
  approvalId: string;
  delegationId: string;
  progress?: number;
  artifact?: Artifact;
  deepLink: string;
  /** When the event occurred, in the platform's own format. */
  occurredAt: string;
  terminal: boolean;
  /** Whether the owner can write again although the run still waits for other agents. */
  releasesTurn: boolean;
  metadata: Fields;
  raw: Fields;
}

const SPEECH = new Set([
  'assistant_stream_start',
  'assistant_stream_delta',
  'assistant_stream_end',
  'assistant_delta',
  'assistant_token',
]);
/** Whether the event is a piece of a reply rather than a step of the work. */
export const isSpeech = ({ type }: RoomEvent) => SPEECH.has(type);

/** Reads an event. `name` is the event's name in the stream, for a record without a type. */
export function readEvent(given: unknown, name = ''): RoomEvent {
  const raw: Fields = typeof given === 'object' && given ? (given as Fields) : { message: text(given) };
  const read = reader(raw);
  const { metadata } = read;
  const givenType = firstText(raw.event_type, raw.eventType, raw.type, name);
  const type = token(givenType) || 'agent_event';
  const status = statusOf(read.given('status') ?? metadata.phase, type, metadata);
  const ownId = firstText(raw.id, raw.event_id, raw.eventId);
  const runId = read.text('run_id');
  const childJobId = read.text('child_job_id', 'job_id', 'generation_job_id');
  const approvalId = read.text('approval_id');
  const occurredAt = read.text('created_at', 'occurred_at', 'updated_at', 'timestamp');
  const messages = [raw.message, raw.text, raw.detail, metadata.message];
  return {
    ownId,
    id: ownId || [runId, childJobId, approvalId, type, occurredAt].filter(Boolean).join(':'),
    type,
    status,
    title: read.text('title'),
    // pieces of a reply keep their spaces
    message: SPEECH.has(type)
      ? ((messages.find((one) => typeof one === 'string') as string | undefined) ?? '')
      : firstText(...messages),
    runId,
    conversationId: read.text('conversation_id'),
    capabilityId: read.text('capability_id', 'product_capability'),
    childJobId,
    approvalId,
    delegationId: read.text('delegation_id'),
    progress: progressOf(read.given('progress')),
    artifact: safeArtifact(read.given('artifact', 'output'), read.text('artifact_url', 'output_url')),
    deepLink: safeLink(read.text('deep_link', 'route')),
    occurredAt,
    terminal: raw.terminal === true || endsRun(type) || (!!(childJobId || approvalId) && hasEnded(status)),
    releasesTurn:
      givenType === 'run_pending' || (givenType === 'run_state' && asRecord(metadata).turn_released === true),
    metadata,
    raw,
  };
}

/** What the events of a run have told so far. Once any field is set, the screen stops following the run. */
export interface RunState {
  ended?: RoomEvent;
  /** The event that asks something of the owner. */
  asked?: RoomEvent;
  /** The event after which the owner can write again, although other agents still work. */
  released?: RoomEvent;
}

export const isSettled = ({ ended, asked, released }: RunState) => !!(ended ?? asked ?? released);

export function advance(state: RunState, event: RoomEvent): RunState {
  if (endsRun(event.type)) return { ended: event };
  if (state.ended) return state;
  if (event.releasesTurn) return { ...state, released: event };
  const isAnswer =
    resolves(event.type) &&
    (!state.asked?.approvalId || !event.approvalId || state.asked.approvalId === event.approvalId);
  const asked = asksOwner(event.status) ? event : isAnswer ? undefined : state.asked;
  return { ...state, asked };
}
