/**
 * The sources of conversations between the owner and an agent. Conversations with customers and those of tasks have
 * other sources.
 */
export const CONSOLE_SOURCES: readonly string[] = ['agent_chat_async', 'agent_chat'];

/** Whether the owner has begun this conversation in a chat. The live team continues only such conversations. */
export function isOwnChat({ is_owner_conversation, metadata }: Record<string, unknown>): boolean {
  return is_owner_conversation === true && CONSOLE_SOURCES.includes(String(Object(metadata).source));
}
