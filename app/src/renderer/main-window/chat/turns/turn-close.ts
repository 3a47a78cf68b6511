// How the platform summed up each turn. The summary is stored with the reply, but an event often brings it earlier.
import type { ChatMessage, NextStep } from '../../../../shared/records/chat.ts';

const mostRemembered = 200;
const told = new Map<string, NextStep>();

/** Stores the platform's summary of a turn. False if the value isn't a summary, or the message has no id. */
export function rememberNextStep(messageId: unknown, value: unknown): boolean {
  const step = readNextStep(value);
  if (!step || !messageId) return false;
  told.set(String(messageId), step);
  const [oldest = ''] = told.keys();
  if (told.size > mostRemembered) told.delete(oldest);
  return true;
}

export function nextStepOf({ id, role, metadata }: ChatMessage): NextStep | undefined {
  return role === 'user' ? undefined : (readNextStep(metadata?.next_step) ?? told.get(String(id)));
}

const trimmed = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

function readNextStep(value: unknown): NextStep | undefined {
  const { recap, question, options, new_chapter, topic, plan }: Partial<NextStep> = Object(value);
  if (!trimmed(recap)) return undefined;
  return {
    recap: trimmed(recap),
    question: trimmed(question),
    options: (Array.isArray(options) ? options : [])
      .slice(0, 2)
      .map((option) => ({ label: trimmed(option?.label), message: trimmed(option?.message) })),
    new_chapter: Boolean(new_chapter),
    topic: trimmed(topic),
    plan: Array.isArray(plan?.steps) && plan.steps.length ? plan : undefined,
  };
}

/** Whether a message begins a turn. False for what the owner added while the agent was working. */
export const beginsTurn = ({ role, metadata }: ChatMessage) =>
  role === 'user' && metadata?.lane_input !== 'joined';

/** The owner's message that began the turn of the given message. */
export function requestBefore(messages: readonly ChatMessage[], { id }: ChatMessage) {
  const at = messages.findIndex((message) => message.id === id);
  return messages.slice(0, Math.max(at, 0)).findLast(beginsTurn);
}
