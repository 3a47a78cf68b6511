// Holds the request that looks for an agent's newest conversation, which opens together with the agent.
import { conversationKey, place } from './open-place.ts';

let seeking: { agentId: string; newest: Promise<string> } | undefined;

/** Notes the request while it is under way. `newest` resolves to the conversation's id, empty if there is none. */
export function seekNewest(agentId: string, newest: Promise<string>) {
  const own = { agentId, newest };
  const isKnown = () => void (seeking === own && (seeking = undefined));
  seeking = own;
  newest.then(isKnown, isKnown);
}

/** The open agent's newest conversation while it is being looked up, for a message that is sent meanwhile. */
export const newestSought = (): Promise<string> | undefined =>
  seeking?.agentId === place.agentId && !conversationKey() ? seeking.newest : undefined;
