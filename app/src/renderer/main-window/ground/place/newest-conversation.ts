// An agent opens with its newest conversation. This holds the request that finds out which one that is.
import { conversationKey, place } from './open-place.ts';

let seeking: { agentId: string; newest: Promise<string> } | undefined;

/** `newest` resolves to the conversation's id, or to an empty text if the agent has none. */
export function seekNewest(agentId: string, newest: Promise<string>) {
  const own = { agentId, newest };
  const isKnown = () => void (seeking === own && (seeking = undefined));
  seeking = own;
  newest.then(isKnown, isKnown);
}

/** The conversation for a message that is sent before the request is answered. */
export const newestSought = (): Promise<string> | undefined =>
  seeking?.agentId === place.agentId && !conversationKey() ? seeking.newest : undefined;
