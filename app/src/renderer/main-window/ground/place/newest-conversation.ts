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

/** The newest conversation of the open agent, for a message that is sent before the request is answered. */
export const newestSought = (): Promise<string> | undefined =>
  seeking?.agentId === place.agentId && !conversationKey() ? seeking.newest : undefined;
