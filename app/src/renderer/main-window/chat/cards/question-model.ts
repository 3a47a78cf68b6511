// Reads a question to the owner from a run's event, a stored message or the activity log.
import type { ActivityLogRun, ChatMessage } from '../../../../shared/records/chat.ts';

export interface Choice {
  label: string;
  /** The answer that is sent if the owner picks this choice. */
  value: string;
  description: string;
  recommended: boolean;
}

export interface Question {
  id: string;
  /** The id that is sent with the answer, by which the platform finds the question. */
  mission_request_id: string;
  agent_id: string;
  conversation_id: string;
  run_id: string;
  /** The id of an access request, if the question can only be answered by deciding that request. */
  connection_request_id: string;
  question: string;
  bottom_line: string;
  choices: Choice[];
  allow_freeform: boolean;
  requested_at: string;
}

interface Source {
  event_type?: string;
  message?: string;
  content?: string;
  run_id?: string;
  created_at?: string;
  metadata?: unknown;
}

type Fields = Record<string, unknown>;

const fieldsOf = (value: unknown): Fields => (typeof value === 'object' && value ? { ...value } : {});
const first = (...values: unknown[]) => String(values.find(Boolean) ?? '');
const firstList = (...values: unknown[]): unknown[] => values.find(Array.isArray) ?? [];

/** Reads the question in `source`; null if there is none. `extra` adds at least the agent and conversation. */
export function inputRequestFrom(source: Source, extra: Partial<Question>): Question | null {
  const metadata = fieldsOf(source.metadata);
  const request = fieldsOf(metadata.input_request);
  const missionId = first(metadata.team_mission_input_request_id);
  const isMissionMessage = metadata.source === 'team_mission_input_request' && missionId !== '';

  const question = first(
    extra.question,
    request.question,
    metadata.question,
    source.event_type && source.message,
    isMissionMessage && source.content,
  ).trim();
  if (!question) return null;

  return {
    id: first(request.id, missionId, metadata.input_request_id, extra.id),
    mission_request_id: first(missionId, request.id, extra.mission_request_id),
    agent_id: first(extra.agent_id),
    conversation_id: first(request.conversation_id, metadata.conversation_id, extra.conversation_id),
    run_id: first(request.run_id, source.run_id, extra.run_id),
    connection_request_id: first(
      request.connection_request_id,
      metadata.connection_request_id,
      isMissionMessage && /^conn_(.*)/.exec(missionId)?.[1],
    ),
    question,
    bottom_line: first(request.bottom_line, metadata.bottom_line, extra.bottom_line).trim(),
    choices: choicesOf(
      firstList(request.choices, request.options, metadata.choices),
      firstList(request.options, metadata.options),
    ),
    allow_freeform: request.allow_freeform !== false && metadata.allow_freeform !== false,
    requested_at: first(request.requested_at, metadata.input_requested_at, source.created_at),
  };
}

/** The choices of a question, from texts or records. `details` are records with descriptions, found by their label. */
function choicesOf(entries: unknown[], details: unknown[] = []): Choice[] {
  const labelled = (list: unknown[], label: string) => list.map(fieldsOf).find((one) => one.label === label);
  return entries.flatMap((entry) => {
    const given = typeof entry === 'string' ? { label: entry } : fieldsOf(entry);
    const label = first(given.label, given.value);
    if (!label) return [];
    const { description, recommended } = { ...labelled(details, label), ...labelled(entries, label) };
    const value = first(given.value, label);
    return { label, value, description: first(description), recommended: recommended === true };
  });
}

/** Identifies a question: the same for every copy, whichever source it came from. */
export function questionKey(asked: Question): string {
  const name = asked.id || asked.connection_request_id || `${asked.run_id}:${asked.question}`;
  return JSON.stringify([asked.agent_id, asked.conversation_id, name]);
}

/** The newest message that asks the owner something. "closed" if the owner has answered a question since. */
export function waitingMessage(messages: ChatMessage[]): ChatMessage | 'closed' | undefined {
  for (const message of messages.toReversed()) {
    const { role, status, metadata } = message;
    if (role === 'user') {
      if (metadata?.reply_to_team_mission_input_request_id) return 'closed';
    } else if (
      status === 'awaiting_user_input' ||
      metadata?.waiting_for_user_input === true ||
      metadata?.team_mission_input_request_id
    ) {
      return message;
    }
  }
  return undefined;
}

/**
 * The newest question that a run asked. Needed if the message that waits for an answer doesn't contain the question.
 */
export function questionInLog(runs: ActivityLogRun[], extra: Partial<Question>): Question | null {
  for (const { id, events = [] } of runs) {
    if (id && extra.run_id && id !== extra.run_id) continue;
    const asked = events.findLast(({ type, message }) => type === 'user_input_requested' && message?.trim());
    if (asked) return inputRequestFrom({ ...asked, event_type: asked.type }, extra);
  }
  return null;
}
