/** Connected accounts: removes them, sets which agents may use them, and adds MCP servers, which need no sign-in. */
import { asFields, asRecords, textOrJson } from '../foundation/outside-values.ts';
import { api } from '../platform/client.ts';
import { cut } from '../shared/cut.ts';
import { route } from '../shared/platform-path.ts';
import type {
  ConnectionInstance,
  InstanceGrants,
  McpConnected,
  McpRequest,
} from '../shared/records/connection.ts';
import { isMailbox, slugOf } from './providers.ts';

export const LIST_LIMIT = { timeoutMs: 15_000 };
const CALL_LIMIT = { timeoutMs: 30_000 };

/** Reads a list of accounts. Keeps unknown fields. */
export const asInstances = (list: unknown): ConnectionInstance[] =>
  asRecords(list).map((entry) => ({
    ...entry,
    id: textOrJson(entry['id']),
    provider: textOrJson(entry['provider']),
  }));

export async function connectMcp({ url, label, token }: Partial<McpRequest> = {}): Promise<McpConnected> {
  const address = new URL(textOrJson(url).trim());
  // http is allowed, since many of these servers are in the owner's local network
  if (!/^https?:$/.test(address.protocol) || address.username || address.password)
    throw new Error('Invalid MCP URL');
  const body = { url: address.href, label: cut(label, 200), token: textOrJson(token) };
  const path = route`/api/connections/mcp/connect`;
  const answer = await api<Partial<McpConnected> | null>('POST', path, body, CALL_LIMIT);
  if (!answer?.instance?.id) throw new Error('MCP connection was not confirmed');
  return { instance: answer.instance, tool_count: answer.tool_count };
}

export async function instanceGrants(instanceId: string): Promise<InstanceGrants> {
  return api('GET', grantsRoute(await ownedInstance(instanceId)), undefined, CALL_LIMIT);
}

/** Sets which agents may use the account, in place of all agents that were allowed before. */
export async function setInstanceGrants(instanceId: string, agentIds: string[]): Promise<InstanceGrants> {
  return api('PUT', grantsRoute(await ownedInstance(instanceId)), { agent_ids: agentIds }, CALL_LIMIT);
}

export async function deleteInstance(instanceId: string): Promise<unknown> {
  return api('DELETE', removalRoute(await ownedInstance(instanceId)), undefined, CALL_LIMIT);
}

/** Reads the account from the platform, so that a page can't choose the route by naming another provider. */
async function ownedInstance(instanceId: string): Promise<ConnectionInstance> {
  const { instances } = asFields(await api('GET', route`/api/connections/instances`, undefined, LIST_LIMIT));
  const instance = asInstances(instances).find(({ id }) => id && id === textOrJson(instanceId));
  if (!instance) throw new Error('connection not found');
  return instance;
}

function grantsRoute({ id, provider }: ConnectionInstance) {
  if (isMailbox(provider)) return route`/api/connections/imap/${id}/agents`;
  return route`/api/connections/instances/${id}/grants`;
}

function removalRoute({ id, provider }: ConnectionInstance) {
  if (slugOf(provider) !== undefined) return route`/api/connections/apps/${id}`;
  if (isMailbox(provider)) return route`/api/connections/imap/${id}`;
  return route`/api/connections/instances/${id}`;
}
