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

/** A role in the app's language. A role that the owner has typed is shown as written. */
export function roleLabel(role: string | null | undefined): string {
  const written = role?.trim() ?? '';
  const key = ROLE_AREAS.get(written.toLowerCase());
  return key ? t(key) : agentRoleText(written);
}
