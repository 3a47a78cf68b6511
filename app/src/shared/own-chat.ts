/** The values of `source` in the owner's own conversations with agents. Other conversations have other values. */
export const CONSOLE_SOURCES: readonly string[] = ['agent_chat_async', 'agent_chat'];

/** Whether the owner has begun this conversation in a chat. The live team continues only such conversations. */
export function isOwnChat({ is_owner_conversation, metadata }: Record<string, unknown>): boolean {
  return is_owner_conversation === true && CONSOLE_SOURCES.includes(String(Object(metadata).source));
}
