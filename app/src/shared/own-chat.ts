/** The values of `source` in the owner's own conversations with agents. Other conversations have other values. */
const CONSOLE_SOURCES: readonly string[] = ['agent_chat_async', 'agent_chat'];

/** Whether the owner has begun this conversation in a chat. The live team continues only such conversations. */
export function isOwnChat({ is_owner_conversation, metadata }: Record<string, unknown>): boolean {
  return is_owner_conversation === true && CONSOLE_SOURCES.includes(String(Object(metadata).source));
}

/** Whether the owner has started this run in a chat, and so can open its conversation. */
export const isOwnRun = ({ actor_type, channel }: { actor_type: string; channel: string }) =>
  actor_type === 'owner' && CONSOLE_SOURCES.includes(channel);
