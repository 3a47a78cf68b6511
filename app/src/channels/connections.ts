// Outside accounts, the sign-ins that connect them, and the requests by which agents ask for such accounts.
import { listRequests } from '../connections/access-requests.ts';
import { connectionCatalog } from '../connections/catalogue.ts';
import { outsideSignIns } from '../connections/outside-sign-ins.ts';
import {
  connectMcp,
  deleteInstance,
  instanceGrants,
  setInstanceGrants,
} from '../connections/saved-accounts.ts';
import { answer } from './registry.ts';

export function registerConnectionChannels() {
  answer('requests:list', listRequests);

  answer('conn:list', connectionCatalog);
  answer('conn:mcp-connect', connectMcp);
  answer('conn:delete-instance', deleteInstance);
  answer('conn:grants', instanceGrants);
  answer('conn:set-grants', (instanceId, agentIds) => setInstanceGrants(instanceId, agentIds ?? []));

  answer('oauth:start', outsideSignIns.startOAuth);
  answer('oauth:check', outsideSignIns.checkOAuth);
  answer('oauth:cancel', outsideSignIns.cancelOAuth);
  answer('oauth:list', outsideSignIns.listOAuth);
}
