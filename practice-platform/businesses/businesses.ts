// The businesses of each owner, their agents, and what the owner may change about them.
import { randomUUID } from 'node:crypto';
import type { BusinessMatter, BusinessReview } from '../../app/src/shared/records/business.ts';
import type { Accounts } from '../accounts/accounts.ts';
import { errandOnComputer } from '../agents/errand-on-computer.ts';
import { fewSentences } from '../agents/few-sentences.ts';
import { minuteOfResearch } from '../agents/minute-of-research.ts';
import { officeWork } from '../agents/office-work.ts';
import type { Script } from '../agents/script.ts';
import { weekInNumbers } from '../agents/week-in-numbers.ts';
import { asText, businessOf, Refusal, timeIn, type Call, type Routes } from '../server/routes.ts';

export interface Agent {
  id: string;
  name: string;
  role: string;
  script: Script;
  /** Missing for agents that exist from the start. */
  created_at?: string;
  isManager?: boolean;
  /** If missing, the status is "active". */
  status?: string;
  description?: string;
  persona?: string;
  /** The departments that the agent belongs to. */
  departments?: string[];
  /** The agent that this one reports to. If missing, the business's manager; if null, nobody. */
  superior?: Agent | null;
  /** Capabilities that the owner has switched on or off. */
  capabilities?: Record<string, boolean>;
  tools?: Record<string, boolean>;
  /** Accounts that the agent may post with, by network. */
  socialAccounts?: Record<string, string[]>;
  /** Other data that the platform stores about the agent, such as its portrait. */
  metadata?: Record<string, unknown>;
  /** The error that stopped the agent's last work. */
  trouble?: string;
}

export interface Business {
  id: string;
  name: string;
  owner: string;
  agents: Agent[];
  /**
   * Agents that requests can name although the business's list of agents doesn't contain them. The app may know a new
   * agent before it reads that list again.
   */
  unlisted?: Agent[];
  /** What the owner and the agents have noted about the business. */
  file: { about: string; review: BusinessReview; matters: BusinessMatter[] };
}

export type Businesses = ReturnType<typeof openBusinesses>;

const atStart = (): Business[] => [
  {
    id: 'business-bakery',
    name: 'Olive Street Bakery',
    owner: 'owner-dana',
    agents: [
      { id: 'agent-maya', name: 'Maya', role: 'Team lead', script: weekInNumbers, isManager: true },
      { id: 'agent-noa', name: 'נועה', role: 'נציג שירות', script: errandOnComputer },
      {
        id: 'agent-ben',
        name: 'Ben',
        role: 'Bookkeeping',
        departments: ['finance'],
        description: 'Invoices, payroll and the weekly numbers.',
        script: weekInNumbers,
      },
      { id: 'agent-iris', name: 'Iris', role: 'Purchasing', script: minuteOfResearch },
      { id: 'agent-omar', name: 'Omar', role: 'marketing', script: fewSentences },
      { id: 'agent-clara', name: 'Clara', role: 'operations', script: officeWork },
    ],
    unlisted: [{ id: 'agent-leo', name: 'Leo', role: 'Catering', script: fewSentences }],
    file: {
      about: 'Bread and cakes, and a small café.',
      review: {
        on: true,
        autonomous: false,
        next_at: timeIn(18),
        last_at: timeIn(-6),
        said: {
          text: 'Sales are **up 14%** on last week, mostly from cake orders. Four customers are still waiting for an answer.',
          at: timeIn(-6),
        },
      },
      matters: [
        {
          id: 'matter-oven',
          title: 'Have the second oven repaired',
          due_at: timeIn(-48),
          next_step: 'Call the technician about the missing part.',
        },
        { id: 'matter-permit', title: 'Renew the permit for outdoor seating', due_at: timeIn(240) },
      ],
    },
  },
  {
    id: 'business-garden',
    name: 'Levi Garden Design',
    owner: 'owner-dana',
    agents: [
      { id: 'agent-ruth', name: 'Ruth', role: 'Team lead', script: weekInNumbers, isManager: true },
      { id: 'agent-adam', name: 'Adam', role: 'Marketing', script: weekInNumbers },
      {
        id: 'agent-sofia',
        name: 'Sofia',
        role: 'Appointments',
        departments: ['sales'],
        script: errandOnComputer,
      },
    ],
    file: { about: 'Plans and plants gardens.', review: { on: false, autonomous: false }, matters: [] },
  },
  {
    id: 'business-bicycles',
    name: 'Harbour Bicycles',
    owner: 'owner-tom',
    agents: bicycleShopTeam(),
    file: { about: 'Sells and repairs bicycles.', review: { on: false, autonomous: false }, matters: [] },
  },
];

/** A team with three levels, a paused agent, and two job titles that the platform wrote in Hebrew. */
function bicycleShopTeam(): Agent[] {
  const lena = { id: 'agent-lena', name: 'Lena', role: 'Repairs desk', script: errandOnComputer };
  const underLena = { script: fewSentences, superior: lena };
  return [
    { id: 'agent-hugo', name: 'Hugo', role: 'Team lead', script: weekInNumbers, isManager: true },
    lena,
    { id: 'agent-tal', name: 'טל', role: 'רכז/ת חומרים ורכש', ...underLena },
    { id: 'agent-gil', name: 'גיל', role: 'רכז/ת תיאום ויומן', status: 'paused', ...underLena },
  ];
}

export function openBusinesses({ accountOf }: Accounts) {
  const businesses = atStart();

  const ownBusinesses = (call: Call) => businesses.filter(({ owner }) => owner === accountOf(call).id);

  function businessWith(id: string | undefined, call: Call) {
    const business = ownBusinesses(call).find((one) => one.id === id);
    if (!business) throw new Refusal(404, 'Business not found');
    return business;
  }

  /** The business named in the call's header; without one the owner's main business, which is the first. */
  function openBusiness(call: Call) {
    const id = businessOf(call.headers) || 'default';
    return businessWith(id === 'default' ? ownBusinesses(call)[0]?.id : id, call);
  }

  /**
   * The agents to which a request may refer. If its business header is empty, these are the agents of all the owner's
   * businesses.
   */
  const everyAgentOf = (call: Call) =>
    businessOf(call.headers) === ''
      ? ownBusinesses(call).flatMap(({ agents }) => agents)
      : openBusiness(call).agents;

  const agentsOf = (call: Call) => everyAgentOf(call).filter(({ status }) => status !== 'archived');

  function agentOf(call: Call, wanted: unknown = call.ids.agent) {
    const isWanted = ({ id }: Agent) => id === wanted;
    const agent = everyAgentOf(call).find(isWanted) ?? openBusiness(call).unlisted?.find(isWanted);
    if (!agent) throw new Refusal(404, 'Agent not found');
    return agent;
  }

  function managerOf({ agents }: Business) {
    const manager = agents.find(({ isManager }) => isManager);
    if (manager) return manager;
    const made = {
      id: randomUUID(),
      name: 'Team lead',
      role: 'Team lead',
      script: weekInNumbers,
      isManager: true,
    };
    agents.push(made);
    return made;
  }

  const routes: Routes = {
    'GET /api/agents/businesses': (call) => ({
      body: { businesses: ownBusinesses(call).map(businessRecord) },
    }),
    'POST /api/agents/businesses': (call) => {
      const business: Business = {
        id: randomUUID(),
        name: asText(call.body.name),
        owner: accountOf(call).id,
        agents: [],
        file: { about: '', review: { on: false, autonomous: false }, matters: [] },
      };
      businesses.push(business);
      return { body: businessRecord(business) };
    },
    'PATCH /api/agents/businesses/{business}': (call) => {
      const business = businessWith(call.ids.business, call);
      business.name = asText(call.body.name);
      return { body: businessRecord(business) };
    },
    'PUT /api/agents/businesses/{business}/agents/{agent}': (call) => {
      const target = businessWith(call.ids.business, call);
      const source = ownBusinesses(call).find(({ agents }) => agents.some(({ id }) => id === call.ids.agent));
      if (!source) throw new Refusal(404, 'Agent not found');
      const [agent] = source.agents.splice(
        source.agents.findIndex(({ id }) => id === call.ids.agent),
        1,
      );
      if (agent) target.agents.push(agent);
      return { body: businessRecord(target) };
    },
    'GET /api/agents/businesses/{business}/file': (call) => ({
      body: businessWith(call.ids.business, call).file,
    }),
    'PATCH /api/agents/businesses/{business}/file': (call) => {
      const business = businessWith(call.ids.business, call);
      const review = { ...business.file.review, ...Object(call.body.review) };
      review.next_at = review.on ? review.next_at || timeIn(18) : undefined;
      business.file = { ...business.file, ...call.body, review };
      return { body: business.file };
    },
    'PATCH /api/agents/businesses/{business}/matters/{matter}': (call) => {
      const { file } = businessWith(call.ids.business, call);
      const matter = file.matters.find(({ id }) => id === call.ids.matter);
      if (!matter) throw new Refusal(404, 'Matter not found');
      if (call.body.status === 'done') file.matters.splice(file.matters.indexOf(matter), 1);
      return { body: { ...matter, ...call.body } };
    },

    'GET /api/agents': (call) => {
      if (call.query.get('ensure_marketing') === 'true') ensureMarketing(openBusiness(call));
      const agents = call.query.get('include_archived') === 'true' ? everyAgentOf(call) : agentsOf(call);
      return { body: { agents: agents.map(agentRecord) } };
    },
    'POST /api/agents/manager': (call) => {
      const { id, name, role } = managerOf(openBusiness(call));
      return { body: { agent_id: id, name, role } };
    },
  };

  function superiorOf(agent: Agent) {
    const colleagues = businesses.find(({ agents }) => agents.includes(agent))?.agents;
    if (agent.superior !== undefined) return colleagues?.find((one) => one === agent.superior);
    return colleagues?.find((one) => one.isManager && one !== agent);
  }

  const agentRecord = (agent: Agent) => ({
    ...describe(agent),
    business_unit_id: businesses.find(({ agents }) => agents.includes(agent))?.id,
    manager_agent_id: superiorOf(agent)?.id ?? '',
  });

  const add = (business: Business) => void businesses.push(business);
  /** Finds a business for events without a call by the owner, such as a customer's phone call. */
  const withId = (id: string) => businesses.find((one) => one.id === id);

  const hire = (call: Call, { name, role }: Pick<Agent, 'name' | 'role'>) =>
    void openBusiness(call).agents.push({
      id: randomUUID(),
      name,
      role,
      superior: null,
      script: fewSentences,
    });

  return {
    routes,
    add,
    withId,
    hire,
    ownBusinesses,
    openBusiness,
    agentsOf,
    agentOf,
    agentRecord,
    superiorOf,
  };
}

function ensureMarketing({ agents }: Business) {
  if (agents.some(({ role, status }) => role.toLowerCase() === 'marketing' && status !== 'archived')) return;
  agents.push({ id: randomUUID(), name: 'Mia', role: 'marketing', script: fewSentences });
}

const businessRecord = ({ id, name }: Business) => ({ id, name });

const describe = ({
  id,
  name,
  role,
  isManager = false,
  status = 'active',
  description = '',
  persona = 'Friendly, brief and precise.',
  departments,
  socialAccounts,
  metadata,
  created_at = '2026-01-05T08:00:00.000',
}: Agent) => ({
  id,
  name,
  role,
  status,
  description,
  persona,
  created_at,
  updated_at: '2026-01-05T08:00:00.000',
  metadata: {
    is_agent_manager: isManager,
    department_ids: departments,
    social_accounts: socialAccounts,
    ...metadata,
  },
});
