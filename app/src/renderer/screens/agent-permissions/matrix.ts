// The platform's answer about what every agent may do.
import { inOwnersLanguage } from '../../words/in-owners-language.ts';
import { asList, asNumber, asRecord, asText, texts } from '../host/readers.ts';
import { scopeSummary } from '../kits/connections/scope-summary.ts';

export type Matrix = ReturnType<typeof readMatrix>;
export type MatrixAgent = Matrix['agents'][number];
type Risk = 'high' | 'medium' | 'low';

const records = (list: unknown) => asList(list).map(asRecord);

export function readMatrix(answer: unknown) {
  const one = asRecord(answer);
  return {
    agents: records(one.agents).map((agent) => ({
      ...texts(agent, 'id', 'role', 'status'),
      name: asText(agent.name) || asText(agent.id),
      isManager: agent.is_manager === true,
      mayHandleGroups: agent.can_route_groups !== false,
    })),
    capabilities: records(one.capabilities).map((one) => ({
      key: asText(one.key),
      name: inOwnersLanguage(one, 'label') || asText(one.key),
      about: inOwnersLanguage(one, 'desc'),
      risk: (one.risk === 'high' || one.risk === 'low' ? one.risk : 'medium') as Risk,
    })),
    capState: asRecord(one.cap_state) as Record<string, Record<string, unknown>>,
    groups: records(one.groups).map((group) => ({
      jid: asText(group.jid),
      name: asText(group.name) || asText(group.jid),
      size: asNumber(group.size),
      number: asText(group.number),
      host: asText(group.host_agent_id),
      handler: asText(group.handler_agent_id),
    })),
    connections: records(one.connection_instances)
      .map(({ id, provider, label, scope, granted_agent_ids }) => ({
        id: asText(id),
        provider: asText(provider),
        label: asText(label),
        covers: scopeSummary(scope, 5),
        granted: asList(granted_agent_ids).map(asText),
      }))
      .sort((a, b) => `${a.provider} ${a.label}`.localeCompare(`${b.provider} ${b.label}`)),
    social: records(one.social_accounts).map(({ label, platform }) => ({
      name: asText(label) || asText(platform),
      platform: asText(platform),
    })),
  };
}
