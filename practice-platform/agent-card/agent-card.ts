// The routes for the window's agent card: reads and changes one agent, and creates agents.
import { randomUUID } from 'node:crypto';
import type { AgentCapabilities, AgentProposal } from '../../app/src/shared/records/agent.ts';
import { fewSentences } from '../agents/few-sentences.ts';
import type { Agent, Businesses } from '../businesses/businesses.ts';
import { asText, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import { mailAddressOf } from '../mailbox/envelopes.ts';

export const capabilities: AgentCapabilities['capabilities'] = [
  {
    key: 'mail',
    label_en: 'Email',
    label_he: 'אימייל',
    desc_en: 'Read and send email for the business',
    desc_he: 'קריאה ושליחה של אימייל בשם העסק',
    risk: 'medium',
    tools: ['mail.read', 'mail.send'],
    tool_labels: { 'mail.read': 'קריאת אימייל', 'mail.send': 'שליחת אימייל' },
  },
  {
    key: 'web',
    label_en: 'Web',
    label_he: 'אינטרנט',
    desc_en: 'Search and read pages',
    desc_he: 'חיפוש וקריאה של דפים',
    risk: 'low',
    tools: ['web.search'],
    tool_labels: { 'web.search': 'חיפוש' },
  },
  {
    key: 'payments',
    label_en: 'Payments',
    label_he: 'תשלומים',
    desc_en: 'Charge customers',
    desc_he: 'חיוב לקוחות',
    risk: 'high',
    tools: ['payments.charge'],
    tool_labels: { 'payments.charge': 'חיוב' },
  },
];

export function agentCardRoutes({
  openBusiness,
  agentsOf,
  agentOf,
  agentRecord,
  superiorOf,
}: Businesses): Routes {
  /** Requests for a new agent that were already answered with questions. */
  const asked = new Set<string>();
  return {
    'POST /api/agents': (call) => {
      const [name, role, persona, description] = (['name', 'role', 'persona', 'description'] as const).map(
        (field) => asText(call.body[field]),
      ) as [string, string, string, string];
      if (!name) throw new Refusal(422, 'An agent needs a name');
      const about = { name, role, persona, description, created_at: timeNow() };
      const agent: Agent = { id: randomUUID(), ...about, script: fewSentences };
      openBusiness(call).agents.push(agent);
      return { body: agentRecord(agent) };
    },
    'POST /api/agents/generate': (call) => {
      openBusiness(call);
      return { body: proposal(call, asked) };
    },
    'GET /api/agents/{agent}': (call) => ({ body: agentRecord(agentOf(call)) }),
    'PUT /api/agents/{agent}': (call) => {
      const agent = agentOf(call);
      if (agent.isManager && call.body.status === 'archived')
        throw new Refusal(403, 'The team lead can’t be archived');
      for (const field of ['name', 'role', 'description', 'persona', 'status'] as const) {
        if (field in call.body) agent[field] = asText(call.body[field]);
      }
      agent.capabilities = { ...agent.capabilities, ...Object(call.body.capabilities) };
      agent.tools = { ...agent.tools, ...Object(call.body.tool_overrides) };
      return { body: agentRecord(agent) };
    },
    'PUT /api/agents/{agent}/manager': (call) => {
      const agent = agentOf(call);
      const wanted = call.body.manager_agent_id;
      const superior = wanted ? agentOf(call, wanted) : null;
      for (let above = superior ?? undefined; above; above = superiorOf(above)) {
        if (above === agent) throw new Refusal(409, 'An agent can’t report to someone it manages');
      }
      agent.superior = superior;
      return { body: agentRecord(agent) };
    },
    'GET /api/agents/{agent}/identity': (call) => {
      const agent = agentOf(call);
      const address = mailAddressOf(agent.id);
      const channels = [
        { key: 'email', label: 'E-mail', connected: true, detail: address },
        {
          key: 'whatsapp',
          label: 'WhatsApp',
          connected: Boolean(agent.isManager),
          detail: agent.isManager ? '+1 555 0100' : '',
        },
        { key: 'telegram', label: 'Telegram', connected: false },
      ];
      return { body: { agent: agentRecord(agent), email: { address, aliases: [] }, channels } };
    },
    'GET /api/agents/{agent}/team': (call) => {
      const { id, manager_agent_id } = agentRecord(agentOf(call));
      const all_agents = agentsOf(call).map(agentRecord);
      return {
        body: { manager_agent_id, team: all_agents.filter((one) => one.manager_agent_id === id), all_agents },
      };
    },
    'GET /api/agents/{agent}/capabilities': (call) => {
      const agent = agentOf(call);
      const enabled = { mail: true, web: true, payments: false, ...agent.capabilities };
      return { body: { capabilities, enabled, tool_states: agent.tools ?? {} } };
    },
  };
}

const questions = ['Who will the agent talk to?', 'What should it never do without asking?'];

/** Asks questions once for each request, then proposes an agent. */
function proposal({ body }: Call, asked: Set<string>): AgentProposal {
  const given = Array.isArray(body.answers) ? body.answers.map(Object) : [];
  const answers = questions.map((q) => asText(given.find((one) => one.q === q)?.a).trim());
  const prompt = asText(body.prompt);
  if (!answers.some(Boolean) && !asked.has(prompt)) {
    asked.add(prompt);
    return { mode: 'questions', questions };
  }
  const [job = ''] = prompt.replace(/^[^:\n]{1,40}: /, '').split('\n');
  const [talksTo, never] = answers;
  const persona = [
    'Warm, patient and to the point.',
    talksTo && `Talks to: ${talksTo}.`,
    never && `Always asks first: ${never}.`,
  ];
  return { mode: 'ready', agent: { name: 'Nina', role: job, persona: persona.filter(Boolean).join(' ') } };
}
