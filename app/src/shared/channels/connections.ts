// Outside accounts, agents' requests for access to them, and the secret library.
import { asks, tells } from './row.ts';

interface OauthStart {
  provider: string;
  input?: unknown;
  requestId?: string;
  agentId?: string;
  conversationId?: string;
}

export const requests = {
  listConnectors: asks<[], { connectors: unknown[]; incomplete: boolean }>().on('conn:list'),
  listInstances: asks().on('conn:instances'),
  // Two members of one channel.
  connectOauth: asks<[provider: string, input?: unknown]>().on('oauth:start', {
    send: (provider, input): [payload: OauthStart] => [{ provider, input }],
  }),
  oauthStart: asks<[payload: OauthStart]>().on('oauth:start'),
  oauthCheck: asks<[attemptId: string]>().on('oauth:check'),
  oauthCancel: asks<[attemptId: string]>().on('oauth:cancel'),
  oauthList: asks<[], unknown[]>().on('oauth:list'),
  connectToken: asks<[provider: string, payload: object]>().on('conn:paste-token'),
  connectMcp: asks<
    [payload: { url: string; label?: string; token?: string }],
    { instance: unknown; tool_count: number }
  >().on('conn:mcp-connect'),
  deleteInstance: asks<[instanceId: string]>().on('conn:delete-instance'),
  disconnectProvider: asks<[provider: string]>().on('conn:disconnect'),
  instanceGrants: asks<[instanceId: string]>().on('conn:grants'),
  setInstanceGrants: asks<[instanceId: string, agentIds?: string[]]>().on('conn:set-grants'),

  listRequests: asks<[agentId: string, conversationId?: string], { requests: unknown[] }>().on(
    'requests:list',
  ),
  grantRequest: asks<[agentId: string, reqId: string, instanceId?: string]>().on('requests:grant'),
  dismissRequest: asks<[agentId: string, reqId: string]>().on('requests:dismiss'),

  listSecrets: asks().on('secrets:list'),
  saveSecret: asks<[name: string, value: string, description?: string]>().on('secrets:save'),
  deleteSecret: asks<[secretId: string]>().on('secrets:delete'),
  setSecretGrants: asks<[secretId: string, agentIds?: string[]]>().on('secrets:set-grants'),
};

export const events = {
  onOAuthState: tells<[attempt: unknown]>().on('oauth:state'),
};
