// A login is nothing of its own on the platform: it is the secrets whose names begin alike.
import type { CloudSecret } from '../../../../shared/records/connection.ts';

export interface VaultLogin {
  /** Its namespace. */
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

/** Its secrets under other names than saving writes: something else may rely on them, so they stay. */
export const madeElsewhere = ({ id, secrets }: VaultLogin) =>
  secrets.filter(({ name }) => !Object.values(VAULT_SUFFIXES).some((suffix) => name === id + suffix));

/** Those that can use any part of it: an agent shown as off has none. */
export const agentsOf = ({ secrets }: VaultLogin) => [
  ...new Set(secrets.flatMap(({ agent_ids }) => agent_ids ?? [])),
];

/** What a change that went through only in part leaves behind. */
export function flawOf(login: VaultLogin) {
  const { secrets } = login;
  const passwords = secrets.filter(({ name }) => /_pass(word)?$/i.test(name));
  if (!passwords.length) return 'vault_no_password';
  if (passwords.length === secrets.length) return 'vault_no_user';
  const hasAll = (agentId: string) => secrets.every(({ agent_ids }) => agent_ids?.includes(agentId));
  return agentsOf(login).every(hasAll) ? undefined : 'vault_partly_shared';
}
