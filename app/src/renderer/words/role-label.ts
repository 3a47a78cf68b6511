import { agentRoleText } from '../../shared/agent-role-text.ts';
import { t, type WordKey } from './lookup.ts';

/** The platform's keys for the roles of the agents that it creates. */
const ROLE_AREAS = new Map<string, WordKey>([
  ['operations', 'role_operations'],
  ['marketing', 'role_marketing'],
  ['sales', 'role_sales'],
  ['finance', 'role_finance'],
  ['support', 'role_support'],
]);

/** The text for an agent's role: an area of work for the platform's roles, else the role as the owner has typed it. */
export function roleLabel(role: string | null | undefined): string {
  const written = role?.trim() ?? '';
  const key = ROLE_AREAS.get(written.toLowerCase());
  return key ? t(key) : agentRoleText(written);
}
