// What waits for an owner: approvals, access requests and questions. Also holds messages that only inform the owner.
import { randomUUID } from 'node:crypto';
import type { Businesses } from '../businesses/businesses.ts';
import { businessOf, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';

export interface NewWaiting {
  /** `said` only informs; it doesn't wait for an answer. */
  type: 'approval' | 'access' | 'question' | 'said';
  agentId: string;
  /** What is to be approved, the account that is needed, the question, or what was said. */
  text: string;
  id?: string;
  conversationId?: string;
  /** Further fields that the platform's answers have for this item. */
  more?: Record<string, unknown>;
  /** Called with the owner's decision. Returns the id of the run that continues the work; empty if there is none. */
  decided?(yes: boolean): string;
}

export type Waiting = ReturnType<typeof openWaiting>;

export function openWaiting({ openBusiness, ownBusinesses }: Businesses) {
  const items = new Map<string, NewWaiting & { id: string; createdAt: string }>();

  /** What waits in a business. An item belongs to the business in which its agent works now. */
  function itemsOf(business: ReturnType<Businesses['openBusiness']>) {
    return [...items.values()].flatMap(({ id, type, agentId, text, conversationId = '', createdAt, more }) =>
      business.agents
        .filter((agent) => agent.id === agentId)
        .map((agent) => ({
          id,
          type,
          text,
          business_id: business.id,
          business_name: business.name,
          agent_id: agent.id,
          agent_name: agent.name,
          conversation_id: conversationId,
          created_at: createdAt,
          ...more,
        })),
    );
  }
  const openOnes = (call: Call, wanted: NewWaiting['type']) =>
    itemsOf(openBusiness(call)).filter(({ type }) => type === wanted);
  const accessRequests = (call: Call) =>
    openOnes(call, 'access').map((item) => ({ label: item.text, target: item.text.toLowerCase(), ...item }));

  function inAllBusinesses(call: Call) {
    const all = ownBusinesses(call)
      .flatMap(itemsOf)
      .map((item) => ({ detail: Object(item).action?._human?.summary, ...item, at: item.created_at }));
    return {
      waiting: all.filter(({ type }) => type !== 'said').sort((one, other) => other.at.localeCompare(one.at)),
      said: all.filter(({ type }) => type === 'said'),
    };
  }

  function decide(id: string, yes: boolean) {
    const item = items.get(id);
    items.delete(id);
    return item?.decided?.(yes) ?? '';
  }

  const routes: Routes = {
    'GET /api/agents/approvals': (call) => {
      const ofAgent = call.query.get('agent_id');
      const approvals = openOnes(call, 'approval')
        .filter(({ agent_id }) => !ofAgent || agent_id === ofAgent)
        .slice(0, Number(call.query.get('limit')) || undefined)
        .map(({ id, text, agent_id, agent_name, conversation_id, created_at }) => ({
          ...items.get(id)?.more,
          id,
          agent_id,
          created_at,
          _human: text,
          _context: { agent: { id: agent_id, name: agent_name }, conversation: { id: conversation_id } },
        }));
      return { body: { approvals } };
    },
    'POST /api/agents/approvals/{id}/{decision}': (call) => {
      const reached = businessOf(call.headers) === '' ? ownBusinesses(call) : [openBusiness(call)];
      const approval = reached
        .flatMap(itemsOf)
        .find(({ id, type }) => id === call.ids.id && type === 'approval');
      if (!approval) throw new Refusal(404, 'Approval not found');
      const yes = call.ids.decision === 'approve';
      const live_run_id = decide(approval.id, yes) || undefined;
      return { body: { id: approval.id, status: yes ? 'approved' : 'rejected', live_run_id } };
    },
    'GET /api/agents/attention': (call) => ({
      body: {
        requests: accessRequests(call),
        questions: openOnes(call, 'question').map((item) => ({ ...item, question: item.text })),
      },
    }),
    'GET /api/agents/businesses/waiting': (call) => ({ body: inAllBusinesses(call) }),
  };

  return {
    routes,
    inAllBusinesses,
    accessRequests,
    decide,
    approvalsOf: (agentId: string) =>
      [...items.values()].filter((item) => item.type === 'approval' && item.agentId === agentId),
    waitsIn: (conversationId: string) =>
      [...items.values()].some((item) => item.type !== 'said' && item.conversationId === conversationId),
    isWaiting: (id: string) => items.has(id),
    addWaiting({ id = randomUUID(), ...item }: NewWaiting): string {
      items.set(id, { ...item, id, createdAt: timeNow() });
      return id;
    },
    /** Removes an item, as if the owner had answered it on another device. */
    endWaiting: (id: string) => void items.delete(id),
  };
}
