// The names that the window shows for agents.
import type { Agent } from '../../../../shared/records/basics.ts';
import { t } from '../../../words/lookup.ts';
import { businessDisplayName, businesses } from '../../ground/businesses/index.ts';
import { place } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';

/** The agent that is open, maybe the manager. Null if none is open or the roster doesn't know the agent. */
export function currentAgent(): Agent | null {
  return agentById(place.agentId);
}

/** The agent with this id. The manager has no row in the roster, so its record is made here. */
export function agentById(id: string): Agent | null {
  if (isManager(id)) return { id, name: managerDisplayName(), role: t('manager'), metadata: {} };
  return state.roster.agents.find(({ agent }) => agent.id === id)?.agent ?? null;
}

export const isManager = (agentId: string) => agentId === state.roster.manager?.agent_id;
/** Whether this is the manager's record. Also works before the roster is read. */
export const isManagerRecord = ({ id, metadata }: Agent) =>
  isManager(id) || Boolean(metadata?.is_agent_manager);

/** The manager's name. An owner of several businesses also sees the business's name, as managers often share a name. */
export function managerDisplayName(): string {
  const name = state.roster.manager?.name.trim() || t('manager');
  if (businesses.items.length < 2) return name;
  const business = businessDisplayName(businesses.items.find(({ id }) => id === businesses.selected));
  return business ? `${name} · ${business}` : name;
}
