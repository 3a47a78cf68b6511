/** Reads agents' requests for outside accounts, and fills in missing fields. */
import { asFields, asRecords, textOrJson, type Fields } from '../foundation/outside-values.ts';
import { api } from '../platform/client.ts';
import { route } from '../shared/platform-path.ts';
import type { ActionRequestView } from '../shared/records/connection.ts';

export async function listRequests(agentId: string, conversationId?: string) {
  const path = route`/api/agents/${agentId}/action-requests?conversation_id=${conversationId || undefined}`;
  const { requests } = asFields(await api('GET', path));
  return { requests: asRecords(requests).map(normalize) };
}

export function normalize(row: Fields): ActionRequestView {
  const extra = asFields(row['extra']);
  const own = (field: string) => textOrJson(row[field]);
  const ownOrExtra = (field: string) => own(field) || textOrJson(extra[field]);

  const offered = [row, extra].map((fields) => fields['available_instances']).find(Array.isArray);
  const available_instances = asRecords(offered).map(({ id, label, provider }) => ({
    id: textOrJson(id),
    label: textOrJson(label) || textOrJson(id),
    provider: textOrJson(provider),
  }));
  const reconnect_required = Boolean(extra['reconnect_required']);
  const withoutAccount = reconnect_required ? 'needs_reconnect' : 'needs_connect';

  return {
    id: own('id'),
    agent_id: own('agent_id'),
    agent_name: ownOrExtra('agent_name'),
    conversation_id: own('conversation_id'),
    run_id: ownOrExtra('run_id'),
    kind: own('kind'),
    target: own('target'),
    label: ownOrExtra('label') || own('target'),
    reason: ownOrExtra('reason'),
    state: own('state') || (available_instances.length ? 'needs_grant' : withoutAccount),
    status: own('status') || 'pending',
    instance_id: own('instance_id'),
    available_instances,
    connect_url: ownOrExtra('connect_url'),
    reconnect_required,
    created_at: own('created_at'),
    extra,
  };
}
