// An agent opens with its newest conversation, and which that is has to be asked first.
import { conversationKey, place } from './open-place.ts';

let seeking: { agentId: string; newest: Promise<string> } | undefined;

/** `newest` answers its id, or nothing for an agent without one. */
export function seekNewest(agentId: string, newest: Promise<string>) {
  const own = { agentId, newest };
  const isKnown = () => void (seeking === own && (seeking = undefined));
  seeking = own;
  newest.then(isKnown, isKnown);
}

/** Where a message belongs that is sent before the answer is here. */
export const newestSought = (): Promise<string> | undefined =>
  seeking?.agentId === place.agentId && !conversationKey() ? seeking.newest : undefined;
