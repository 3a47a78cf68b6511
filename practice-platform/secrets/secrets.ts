// The routes for secrets, used by both the key vault and the panel of sign-ins. No answer contains a value.
import { randomUUID } from 'node:crypto';
import type { Accounts } from '../accounts/accounts.ts';
import { sentIds } from '../businesses/collection.ts';
import { asText, limitOf, Refusal, timeNow, type Call, type Routes } from '../server/routes.ts';
import { newSecret, previewOf, type Secret } from './secret-store.ts';

const listed = ({ uses, ...rest }: Secret) => ({
  ...rest,
  use_count: uses.length,
  last_used_at: uses[0]?.created_at ?? null,
});

export function secretRoutes({ accountOf }: Accounts, secretsOf: (ownerId: string) => Secret[]): Routes {
  const libraryOf = (call: Call) => secretsOf(accountOf(call).id);

  function secretOf(call: Call) {
    const secret = libraryOf(call).find(({ id }) => id === call.ids.id);
    if (!secret) throw new Refusal(404, 'Secret not found');
    return secret;
  }

  const change = (secret: Secret, changes: Partial<Secret>) => ({
    body: listed(Object.assign(secret, changes)),
  });

  function replaceValue(secret: Secret, value: string) {
    if (!value) throw new Refusal(422, 'A secret needs a value');
    return change(secret, { preview: previewOf(value), rotated_at: timeNow() });
  }

  return {
    'GET /api/connections/secrets': (call) => ({ body: { secrets: libraryOf(call).map(listed) } }),
    'POST /api/connections/secrets': (call) => {
      const library = libraryOf(call);
      const [name, value] = [asText(call.body.name), asText(call.body.value)];
      if (!name || !value) throw new Refusal(422, 'A secret needs a name and a value');
      const known = library.find((secret) => secret.name === name);
      if (known) return replaceValue(known, value);
      const description = asText(call.body.description);
      const secret = newSecret(randomUUID(), name, { description, preview: previewOf(value) });
      library.unshift(secret);
      return { body: listed(secret) };
    },
    'DELETE /api/connections/secrets/{id}': (call) => {
      const library = libraryOf(call);
      library.splice(library.indexOf(secretOf(call)), 1);
      return { body: { ok: true } };
    },
    'GET /api/connections/secrets/{id}/grants': (call) => {
      const { agent_ids, app_ids } = secretOf(call);
      return { body: { agent_ids, app_ids } };
    },
    'PUT /api/connections/secrets/{id}/grants': (call) =>
      change(secretOf(call), {
        agent_ids: sentIds(call, 'agent_ids'),
        ...('app_ids' in call.body && { app_ids: sentIds(call, 'app_ids') }),
      }),
    'POST /api/connections/secrets/{id}/rotate': (call) =>
      replaceValue(secretOf(call), asText(call.body.value)),
    'POST /api/connections/secrets/{id}/revoke': (call) => change(secretOf(call), { revoked: true }),
    'POST /api/connections/secrets/{id}/restore': (call) => change(secretOf(call), { revoked: false }),
    'GET /api/connections/secrets/{id}/uses': (call) => ({
      body: { uses: secretOf(call).uses.slice(0, limitOf(call, 50)) },
    }),
  };
}
