// Requests about outside accounts and the secret library. Tokens and secrets are only forwarded, never stored.
import { route } from '../../shared/platform-path.ts';
import { DELETE, GET, POST, SET, PUT, type Rows } from '../pass-through.ts';

export const connectionRows: Rows = {
  'conn:instances': () => GET(route`/api/connections/instances`),
  'conn:paste-token': (provider, pasted) =>
    POST(route`/api/connections/connectors/${provider}/connect`, pasted),
  'conn:disconnect': (provider) => SET(route`/api/connections/connectors/${provider}/disconnect`, {}),

  'secrets:list': () => GET(route`/api/connections/secrets`),
  'secrets:save': (name, value, description) =>
    POST(
      route`/api/connections/secrets`,
      { name, value, description: description ?? '' },
      { listedAt: route`/api/connections/secrets` },
    ),
  'secrets:delete': (id) => DELETE(route`/api/connections/secrets/${id}`),
  'secrets:set-grants': (id, agents) =>
    PUT(route`/api/connections/secrets/${id}/grants`, { agent_ids: agents ?? [] }),
};
