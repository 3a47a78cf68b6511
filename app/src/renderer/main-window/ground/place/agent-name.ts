// Names agents for the chat. The roster knows the names, but can't be imported here, so the roster hands in a function.
import { place } from './open-place.ts';

let nameOf: (agentId: string) => string = () => '';

/** The name as the window shows it; empty for an agent that the roster doesn't know. */
export function agentName(agentId = place.agentId): string {
  return nameOf(agentId);
}

export function nameAgentsBy(lookUp: typeof nameOf) {
  nameOf = lookUp;
}
