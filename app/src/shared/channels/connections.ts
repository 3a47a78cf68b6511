// The messages about the owner's accounts at other services, agents' requests for access to them, and the secrets that
// the owner has stored on the platform.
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
  listConnectors: asks<[], ConnectionCatalog>().inBusiness('conn:list'),
  listInstances: asks<
    [],
    { instances?: ConnectionInstance[]; providers?: Record<string, { connected?: boolean }> }
  >().inBusiness('conn:instances'),
  // `connectOauth` and `oauthStart` share a channel.
  connectOauth: asks<[provider: string, input?: string], OAuthAttempt>().inBusiness('oauth:start', {
    send: (provider, input): [payload: OAuthStart] => [{ provider, input }],
  }),
  oauthStart: asks<[payload: OAuthStart], OAuthAttempt>().inBusiness('oauth:start'),
  oauthCheck: asks<[attemptId: string], OAuthAttempt | UnknownAttempt>().on('oauth:check'),
  oauthCancel: asks<[attemptId: string], OAuthAttempt | UnknownAttempt>().on('oauth:cancel'),
  oauthList: asks<[], OAuthAttempt[]>().on('oauth:list'),
  connectToken:
    asks<
      [provider: string, payload: { token: string; name?: string; connect_fields?: Record<string, string> }]
    >().inBusiness('conn:paste-token'),
  connectMcp: asks<[payload: McpRequest], McpConnected>().inBusiness('conn:mcp-connect'),
  deleteInstance: asks<[instanceId: string]>().inBusiness('conn:delete-instance'),
  disconnectProvider: asks<[provider: string]>().inBusiness('conn:disconnect'),
  instanceGrants: asks<[instanceId: string], InstanceGrants>().inBusiness('conn:grants'),
  setInstanceGrants: asks<[instanceId: string, agentIds?: string[]], InstanceGrants>().inBusiness(
    'conn:set-grants',
  ),

  listRequests: asks<
    [agentId: string, conversationId?: string],
    { requests: ActionRequestView[] }
  >().inBusiness('requests:list'),
  grantRequest: asks<[agentId: string, reqId: string, instanceId?: string], RequestDecided>().inBusiness(
    'requests:grant',
  ),
  dismissRequest: asks<[agentId: string, reqId: string], RequestDecided>().inBusiness('requests:dismiss'),

  listSecrets: asks<[], { secrets?: CloudSecret[] }>().inBusiness('secrets:list'),
  saveSecret: asks<[name: string, value: string, description?: string]>().inBusiness('secrets:save'),
  deleteSecret: asks<[secretId: string]>().inBusiness('secrets:delete'),
  setSecretGrants: asks<[secretId: string, agentIds?: string[]]>().inBusiness('secrets:set-grants'),
};

export const events = {
  onOAuthState: tells<[attempt: OAuthAttempt]>().on('oauth:state'),
};
