// An agent's requests for connected accounts, as its conversation shows them. They also wait under "Waiting for you".
import type { Businesses } from '../businesses/businesses.ts';
import type { Connections } from '../connections/connections.ts';
import { asText, Refusal, type Call, type Routes } from '../server/routes.ts';
import type { Waiting } from './waiting.ts';

export function accessRequests({ agentOf }: Businesses, waiting: Waiting, connections: Connections): Routes {
  const decided = new Set<string | undefined>();

  /** Finds the request that a call answers. The call has to name the agent that made the request. */
  function openRequest(call: Call) {
    const agent = agentOf(call);
    if (decided.has(call.ids.request)) throw new Refusal(409, 'This request was already answered');
    const request = waiting
      .accessRequests(call)
      .find(({ id, agent_id }) => id === call.ids.request && agent_id === agent.id);
    if (!request) throw new Refusal(404, 'Request not found');
    return request;
  }

  function decide(id: string, granted: boolean) {
    decided.add(id);
    const run_id = waiting.decide(id, granted);
    return { body: { continuation: { queued: run_id !== '', followup: run_id !== '', run_id } } };
  }

  return {
    // A conversation also shows requests that other agents made in it.
    'GET /api/agents/{agent}/action-requests': (call) => {
      const agent = agentOf(call);
      const conversation = call.query.get('conversation_id');
      const requests = waiting
        .accessRequests(call)
        .filter((one) => (conversation ? one.conversation_id === conversation : one.agent_id === agent.id))
        .map((request) => {
          const available_instances = connections.instancesOf(call, request.target);
          return {
            ...request,
            target_label: request.label,
            kind: 'connection',
            status: 'pending',
            state: available_instances.length ? 'needs_grant' : 'needs_connect',
            available_instances,
            extra: {},
          };
        });
      return { body: { requests } };
    },
    'POST /api/agents/{agent}/action-requests/{request}/grant': (call) => {
      const { id, agent_id } = openRequest(call);
      const instanceId = asText(call.body.instance_id);
      if (instanceId) connections.share(call, instanceId, agent_id);
      return decide(id, true);
    },
    'POST /api/agents/{agent}/action-requests/{request}/dismiss': (call) =>
      decide(openRequest(call).id, false),
  };
}
