// Requests about the agents of the open business, and about the sidebar that shows them.
import { textOrJson } from '../../foundation/outside-values.ts';
import { cut } from '../../shared/cut.ts';
import { route } from '../../shared/platform-path.ts';
import { ASK, GET, POST, PUT, type Rows } from '../pass-through.ts';

export const agentRows: Rows = {
  'agents:operations': () => GET(route`/api/agents/operations`),
  'agents:get': (agent) => GET(route`/api/agents/${agent}`),
  'agents:manager': () => ASK(route`/api/agents/manager`),
  'agents:create': ({ name, role, persona }) =>
    POST(route`/api/agents`, {
      app_id: 'local',
      name: textOrJson(name).trim(),
      role: textOrJson(role).trim(),
      persona: textOrJson(persona).trim(),
      status: 'active',
      metadata: { created_from: 'desktop_app' },
    }),
  'agents:generate': (prompt, answers) =>
    ASK(route`/api/agents/generate`, { prompt: textOrJson(prompt), answers: answers ?? [] }),
  'agents:identity': (agent) => GET(route`/api/agents/${agent}/identity`),
  'agents:team': (agent) => GET(route`/api/agents/${agent}/team`),
  'agents:capabilities': (agent) => GET(route`/api/agents/${agent}/capabilities`),
  'agents:update': (agent, changes) => PUT(route`/api/agents/${agent}`, changes),
  'agents:set-manager': (agent, manager) =>
    PUT(route`/api/agents/${agent}/manager`, { manager_agent_id: textOrJson(manager) }),

  'sidebar:get': () => GET(route`/api/agents/sidebar-layout`),
  'sidebar:save': (layout) =>
    PUT(route`/api/agents/sidebar-layout`, { layout: layout && typeof layout === 'object' ? layout : {} }),
  'sidebar:groups': () =>
    GET(route`/api/agents/sidebar-groups`, {
      older: { on: [404, 405], answer: { groups: [] } },
    }),
  'sidebar:set-groups': (groups) =>
    PUT(route`/api/agents/sidebar-groups`, {
      groups: (Array.isArray(groups) ? groups : [])
        .slice(0, 30)
        .map((group) => ({ id: cut(group?.id, 40), name: cut(group?.name, 60) })),
    }),
  'delegations:live': () =>
    GET(route`/api/agents/delegations/live?hours=24&limit=120`, {
      older: { on: [404, 405], answer: { delegations: [] } },
    }),
  'attention:list': () =>
    GET(route`/api/agents/attention`, { older: { on: [404], answer: { requests: [], questions: [] } } }),
};
