/** Where the owner talks to agents, as opposed to a customer's conversation or a task's. */
export const CONSOLE_SOURCES: readonly string[] = ['agent_chat_async', 'agent_chat'];

/** Whether a conversation is one that the owner has begun in a chat. Only such a one goes on from the live team. */
export function isOwnChat({ is_owner_conversation, metadata }: Record<string, unknown>): boolean {
  return is_owner_conversation === true && CONSOLE_SOURCES.includes(String(Object(metadata).source));
}
