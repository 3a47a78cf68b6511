// Outside accounts, agents' requests for access to them, and the secret library.
import type {
  ActionRequestView,
  CloudSecret,
  ConnectionCatalog,
  ConnectionInstance,
  InstanceGrants,
  McpConnected,
  McpRequest,
  OAuthAttempt,
  OAuthStart,
  RequestDecided,
  UnknownAttempt,
} from '../records/connection.ts';
import { asks, tells } from './row.ts';

export const requests = {
  listConnectors: asks<[], ConnectionCatalog>().on('conn:list'),
  listInstances: asks<
    [],
    { instances?: ConnectionInstance[]; providers?: Record<string, { connected?: boolean }> }
  >().on('conn:instances'),
  // Two members of one channel.
  connectOauth: asks<[provider: string, input?: string], OAuthAttempt>().on('oauth:start', {
    send: (provider, input): [payload: OAuthStart] => [{ provider, input }],
  }),
  oauthStart: asks<[payload: OAuthStart], OAuthAttempt>().on('oauth:start'),
  oauthCheck: asks<[attemptId: string], OAuthAttempt | UnknownAttempt>().on('oauth:check'),
  oauthCancel: asks<[attemptId: string], OAuthAttempt | UnknownAttempt>().on('oauth:cancel'),
  oauthList: asks<[], OAuthAttempt[]>().on('oauth:list'),
  connectToken:
    asks<
      [provider: string, payload: { token: string; name?: string; connect_fields?: Record<string, string> }]
    >().on('conn:paste-token'),
  connectMcp: asks<[payload: McpRequest], McpConnected>().on('conn:mcp-connect'),
  deleteInstance: asks<[instanceId: string]>().on('conn:delete-instance'),
  disconnectProvider: asks<[provider: string]>().on('conn:disconnect'),
  instanceGrants: asks<[instanceId: string], InstanceGrants>().on('conn:grants'),
  setInstanceGrants: asks<[instanceId: string, agentIds?: string[]], InstanceGrants>().on('conn:set-grants'),

  listRequests: asks<[agentId: string, conversationId?: string], { requests: ActionRequestView[] }>().on(
    'requests:list',
  ),
  grantRequest: asks<[agentId: string, reqId: string, instanceId?: string], RequestDecided>().on(
    'requests:grant',
  ),
  dismissRequest: asks<[agentId: string, reqId: string], RequestDecided>().on('requests:dismiss'),

  listSecrets: asks<[], { secrets?: CloudSecret[] }>().on('secrets:list'),
  saveSecret: asks<[name: string, value: string, description?: string]>().on('secrets:save'),
  deleteSecret: asks<[secretId: string]>().on('secrets:delete'),
  setSecretGrants: asks<[secretId: string, agentIds?: string[]]>().on('secrets:set-grants'),
};

export const events = {
  onOAuthState: tells<[attempt: OAuthAttempt]>().on('oauth:state'),
};
