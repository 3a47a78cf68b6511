// What every agent of a business may do, in one answer: capabilities, WhatsApp groups and connections.
import { capabilities as ofCard } from '../agent-card/agent-card.ts';
import type { Agent, Businesses } from '../businesses/businesses.ts';
import { perBusiness } from '../businesses/collection.ts';
import type { Connections } from '../connections/connections.ts';
import type { openSocialAccounts } from '../connections/social-accounts.ts';
import type { openWhatsAppNumbers } from '../connections/whatsapp-numbers.ts';
import { asText, Refusal, type Routes } from '../server/routes.ts';

const more = [
  ['services', 'שירותים חיצוניים', 'קריאה ועדכון בשירותים המחוברים', 'medium'],
  ['social', 'רשתות חברתיות', 'כתיבה ופרסום של פוסטים', 'high'],
  ['facebook', 'פייסבוק', 'ניהול קמפיינים ומודעות', 'high'],
  ['drive', 'Google Drive', 'חיפוש וקריאה בתיקיות ששותפו', 'low'],
  ['documents', 'מסמכים', 'קריאה של מסמכי העסק', 'low'],
  ['contracts', 'חוזים', 'הכנה ושליחה של חוזים לחתימה', 'high'],
  ['calendar', 'יומן', 'קביעה והזזה של פגישות', 'medium'],
  ['calls', 'שיחות טלפון', 'שיחות יוצאות ללקוחות', 'high'],
  ['apps', 'אפליקציות', 'עדכון האפליקציות של העסק', 'medium'],
];

const inEnglish: Record<string, [label: string, about: string]> = {
  services: ['External services', 'Read and update the connected services'],
  social: ['Social', 'Write and publish posts'],
  facebook: ['Facebook', 'Manage campaigns and ads'],
  drive: ['Google Drive', 'Search and read the shared folders'],
  documents: ['Documents', 'Read the business’s documents'],
  contracts: ['Contracts', 'Prepare contracts and send them for signature'],
  calendar: ['Calendar', 'Book and move meetings'],
  calls: ['Phone calls', 'Call customers'],
  apps: ['Apps', 'Update the business’s apps'],
};

const capabilities = [
  ...ofCard!.map(({ tools: _tools, tool_labels: _labels, ...capability }) => capability),
  ...more.map(([key = '', label_he, desc_he, risk]) => {
    const [label_en, desc_en] = inEnglish[key] ?? [];
    return { key, label_en, label_he, desc_en, desc_he, risk };
  }),
];

const isOnAtStart = (key: string) => ['mail', 'web', 'services', 'documents', 'drive'].includes(key);

interface Group {
  jid: string;
  name: string;
  size: number;
  number: string;
  host_agent_id: string;
  handler_agent_id: string;
}

const groupsOf = (host: string, number: string, rows: [string, string, number][]): Group[] =>
  rows.map(([jid, name, size]) => ({
    jid: `${jid}@g.us`,
    name,
    size,
    number,
    host_agent_id: host,
    handler_agent_id: host,
  }));

export function matrixRoutes(
  businesses: Businesses,
  connections: Connections,
  social: ReturnType<typeof openSocialAccounts>,
  { numbersOf }: ReturnType<typeof openWhatsAppNumbers>,
): Routes {
  const { agentsOf, agentOf } = businesses;
  const groups = perBusiness(businesses, ({ id, owner }) => {
    const [orders, service] = id === 'business-bakery' ? numbersOf(owner) : [];
    return [
      ...groupsOf('agent-maya', orders?.display_phone ?? '', [
        ['120363001', 'Wholesale customers', 18],
        ['120363002', 'משמרות המאפייה', 11],
      ]),
      ...groupsOf('agent-noa', service?.display_phone ?? '', [['120363003', 'Friday market', 42]]),
    ].filter(() => orders);
  });

  const stateOf = (agent: Agent) =>
    Object.fromEntries(capabilities.map(({ key }) => [key, agent.capabilities?.[key] ?? isOnAtStart(key)]));

  return {
    'GET /api/agents/permissions-matrix': (call) => {
      const agents = agentsOf(call);
      return {
        body: {
          agents: agents.map(({ id, name, role, isManager = false, status = 'active' }) => {
            return { id, name, role, status, is_manager: isManager, can_route_groups: id !== 'agent-clara' };
          }),
          capabilities,
          cap_state: Object.fromEntries(agents.map((agent) => [agent.id, stateOf(agent)])),
          groups: groups(call),
          connection_instances: connections.store
            .savedOf(call)
            .map(({ instance, agentIds }) => ({ ...instance, granted_agent_ids: agentIds })),
          social_accounts: social(businesses.openBusiness(call)).accounts.map(
            ({ display_name, platform }) => {
              return { label: display_name, platform };
            },
          ),
        },
      };
    },
    'POST /api/agents/permissions-matrix': (call) => {
      for (const [id, changes] of Object.entries(Object(call.body.capabilities))) {
        const agent = agentOf(call, id);
        agent.capabilities = { ...agent.capabilities, ...Object(changes) };
      }
      for (const { jid, agent_id } of Array.isArray(call.body.groups) ? call.body.groups : []) {
        const group = groups(call).find((one) => one.jid === jid);
        if (!group) throw new Refusal(404, 'Group not found');
        group.handler_agent_id = agentOf(call, asText(agent_id)).id;
      }
      return { body: { ok: true } };
    },
  };
}
