// Groups secrets into logins. The platform has no logins, only secrets whose names start alike.
import type { CloudSecret } from '../../../../shared/records/connection.ts';

export interface VaultLogin {
  /** The common start of the secrets' names. */
  id: string;
  secrets: CloudSecret[];
}

export const VAULT_SUFFIXES = { user: '_user', password: '_pass' };

const LOGIN_PART = /^(.+)_(user|username|email|login|pass|password)$/i;

export const namespaceOf = (site: string) =>
  site
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_-]/g, '-')
    .replace(/^-+|-+$/g, '');

export const handlesOf = (namespace: string) => `vault:${namespace}/user · vault:${namespace}/password`;

export function loginsOf(secrets: CloudSecret[] = []): VaultLogin[] {
  const groups = new Map<string, CloudSecret[]>();
  for (const secret of secrets) {
    const id = LOGIN_PART.exec(secret.name)?.[1];
    if (id) groups.set(id, [...(groups.get(id) ?? []), secret]);
  }
  return [...groups].map(([id, secrets]) => ({ id, secrets }));
}

/** The login's secrets whose names this panel never uses. Something else may rely on them, so they are kept. */
export const madeElsewhere = ({ id, secrets }: VaultLogin) =>
  secrets.filter(({ name }) => !Object.values(VAULT_SUFFIXES).some((suffix) => name === id + suffix));

/** The agents that can use at least one secret of the login, so that an agent shown as "off" can use none of them. */
export const agentsOf = ({ secrets }: VaultLogin) => [
  ...new Set(secrets.flatMap(({ agent_ids }) => agent_ids ?? [])),
];

/** What is wrong with a login after a change that only partly succeeded. */
export function flawOf(login: VaultLogin) {
  const { secrets } = login;
  const passwords = secrets.filter(({ name }) => /_pass(word)?$/i.test(name));
  if (!passwords.length) return 'vault_no_password';
  if (passwords.length === secrets.length) return 'vault_no_user';
  const hasAll = (agentId: string) => secrets.every(({ agent_ids }) => agent_ids?.includes(agentId));
  return agentsOf(login).every(hasAll) ? undefined : 'vault_partly_shared';
}
