/** The sources of the owner's conversations with agents. Conversations with customers and of tasks have others. */
export const CONSOLE_SOURCES: readonly string[] = ['agent_chat_async', 'agent_chat'];

/** Whether the owner has begun this conversation in a chat. The live team continues only such conversations. */
export function isOwnChat({ is_owner_conversation, metadata }: Record<string, unknown>): boolean {
  return is_owner_conversation === true && CONSOLE_SOURCES.includes(String(Object(metadata).source));
}
