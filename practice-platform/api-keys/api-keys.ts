// API keys of an account. A valid one authorizes requests as "Authorization: Bearer <key>".
import { randomBytes, randomUUID } from 'node:crypto';
import { practiceAccounts, type Account, type Accounts } from '../accounts/accounts.ts';
import { asText, Refusal, timeIn, type Routes } from '../server/routes.ts';

interface ApiKey {
  id: string;
  owner: Account;
  label: string;
  key: string;
  created_at: string;
}

const MOST_KEYS = 20;

export function apiKeyRoutes({ accountOf, apiKeys: inForce }: Accounts): Routes {
  /** Newest first. */
  const keys: ApiKey[] = [];
  const keysOf = (account: Account) => keys.filter(({ owner }) => owner === account);

  function make(owner: Account, label: string, daysAgo = 0) {
    const key = `qv_${randomBytes(24).toString('hex')}`;
    const made = { id: randomUUID(), owner, label, key, created_at: timeIn(-24 * daysAgo) };
    keys.unshift(made);
    inForce.set(key, owner);
    return made;
  }

  const listed = ({ id, label, key, created_at }: ApiKey) => {
    return { id, label, key_prefix: key.slice(0, 11), is_active: inForce.has(key), created_at };
  };

  const dana = practiceAccounts[0]!;
  inForce.delete(make(dana, 'Old website', 210).key);
  make(dana, 'Bookkeeping export', 64);
  make(dana, 'Online shop', 12);

  return {
    'GET /api/auth/api-keys': (call) => ({ body: { keys: keysOf(accountOf(call)).map(listed) } }),
    'POST /api/auth/api-keys': (call) => {
      const owner = accountOf(call);
      const label = asText(call.body.label);
      if (!label || label.length > 100) throw new Refusal(422, 'A label has 1 to 100 characters.');
      if (keysOf(owner).filter(({ key }) => inForce.has(key)).length >= MOST_KEYS)
        throw new Refusal(409, `You can have up to ${MOST_KEYS} active keys. Revoke one first.`);
      const made = make(owner, label);
      const warning = 'Save this key now - it will not be shown again.';
      return { body: { ...listed(made), key: made.key, warning } };
    },
    'DELETE /api/auth/api-keys/{key}': (call) => {
      const found = keysOf(accountOf(call)).find(({ id }) => id === call.ids.key);
      if (!found) throw new Refusal(404, 'API key not found');
      inForce.delete(found.key);
      return {};
    },
  };
}
