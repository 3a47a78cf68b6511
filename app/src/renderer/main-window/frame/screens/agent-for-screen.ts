// Chooses the agent for a department.
import { isMarketingAgent } from '../../../../shared/marketing-agent.ts';
import type { Agent } from '../../../../shared/records/basics.ts';
import type { Department } from '../../../screens/registry.ts';

/** Words looked for in an agent's role if no agent is tagged with the department. */
const DEPT_WORDS: Record<Department, string[]> = {
  marketing: ['marketing', 'שיווק', 'תוכן', 'content'],
  sales: ['sales', 'מכירות', 'מכירה'],
  finance: ['finance', 'כספים', 'הנהלת חשבונות', 'כספי', 'accounting'],
  support: ['support', 'שירות', 'תמיכה', 'service', 'customer'],
  operations: ['operations', 'תפעול', 'משאבי אנוש', 'human resources'],
};

/**
 * The agent for a screen, if any fits. The departments are tried in their order: for each, an agent with its tag, else
 * an agent with a matching role.
 */
export function agentFor(departments: Department[], agents: Agent[]): Agent | undefined {
  return departments.map((department) => deptAgent(department, agents)).find(Boolean);
}

function deptAgent(department: Department, agents: Agent[]) {
  const isTagged = ({ metadata }: Agent) =>
    Array.isArray(metadata?.department_ids) &&
    metadata.department_ids.some((tag) => String(tag).trim().toLowerCase() === department);
  const hasRole = ({ role }: Agent) =>
    DEPT_WORDS[department].some((word) => role?.toLowerCase().includes(word));
  const own = department === 'marketing' ? agents.find(isMarketingAgent) : undefined;
  return own ?? agents.find(isTagged) ?? agents.find(hasRole);
}
