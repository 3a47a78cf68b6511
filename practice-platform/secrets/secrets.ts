// The secret library. It takes values and forgets them: no answer ever holds one.
import type { CloudSecret } from '../../app/src/shared/records/connection.ts';
import type { Businesses } from '../businesses/businesses.ts';
import { collection, sentIds } from '../businesses/collection.ts';
import { asText, Refusal, type Routes } from '../server/routes.ts';

export function secretRoutes(businesses: Businesses): Routes {
  const secrets = collection<CloudSecret>(businesses, {
    what: 'Secret',
    listed: 'secrets',
    atStart: ({ agent_id }) => [
      { id: 'secret-user', name: 'northside_user', agent_ids: [agent_id] },
      { id: 'secret-pass', name: 'northside_pass', agent_ids: [agent_id] },
    ],
  });
  return {
    'GET /api/connections/secrets': (call) => ({ body: { secrets: secrets.all(call) } }),
    'POST /api/connections/secrets': (call) => {
      const { name, value, description } = call.body;
      if (!asText(name) || !asText(value)) throw new Refusal(422, 'A secret needs a name and a value');
      const known = secrets.all(call).find((secret) => secret.name === name);
      return { body: known ?? secrets.add(call, { name, description, agent_ids: [] }) };
    },
    'DELETE /api/connections/secrets/{id}': secrets.remove,
    'PUT /api/connections/secrets/{id}/grants': (call) =>
      secrets.change(call, { agent_ids: sentIds(call, 'agent_ids') }),
  };
}
