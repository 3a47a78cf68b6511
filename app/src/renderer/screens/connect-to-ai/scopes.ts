// The permissions (scopes) of a token, in the groups that the owner ticks.

export type Mode = 'account' | 'app';

export const GROUPS = (
  [
    ['mediaPublish', 'media:publish', true],
    ['voiceRead', 'voice:read', true],
    ['voiceWrite', 'voice:write', true],
    ['voiceOperate', 'voice:operate', true],
    ['marketingRead', 'marketing:read', true],
    ['marketingWrite', 'marketing:write', true],
    ['marketingSend', 'marketing:send', true],
    ['core', 'read'],
    ['create', 'create', true],
    ['agents', 'agents:read agents:write', true],
    ['agency', 'agency:read agency:write', true],
    ['contracts', 'contracts:read contracts:write', true],
    ['contractsSend', 'contracts:send', true],
    ['payments', 'payments:read'],
    ['membersVerify', 'members:write'],
    ['membersBlock', 'members:block'],
    ['lodging', 'lodging:read lodging:write'],
    ['email', 'email:read email:write'],
    ['media', 'media:read media:write', true],
    ['build', 'update generate:edit'],
    ['files', 'files:read files:write'],
    ['data', 'data:read data:write'],
    ['versions', 'versions:read versions:write'],
    ['publish', 'publish'],
    ['ab', 'ab:read ab:write'],
    ['secrets', 'secrets:read secrets:write'],
    ['integrations', 'integrations:read integrations:write'],
    ['security', 'security:read security:write'],
  ] as const
).map(([id, scopes, accountOnly = false]) => ({ id, scopes: scopes.split(' '), accountOnly }));

type Group = (typeof GROUPS)[number];

const scopesOf = (groups: Group[]) => groups.flatMap(({ scopes }) => scopes);

const ALL = scopesOf(GROUPS);
/** The only scopes that the platform accepts for a token for one app. */
const APP = scopesOf(GROUPS.filter(({ accountOnly }) => !accountOnly));

export const allowedFor = (mode: Mode) => (mode === 'account' ? ALL : APP);

/** These permissions reach customers or money, so they are never selected by default. */
const OPT_IN = scopesOf(
  GROUPS.filter(({ id }) =>
    ['contracts', 'contractsSend', 'payments', 'membersVerify', 'membersBlock', 'lodging'].includes(id),
  ),
);

export const DEFAULT_ACCOUNT = ALL.filter(
  (scope) => !/^(voice|marketing|media|agency|email):/.test(scope) && !OPT_IN.includes(scope),
);
const DEFAULT_APP = APP.filter((scope) => !OPT_IN.includes(scope));

export const PRESETS = {
  read: `voice:read read files:read data:read versions:read ab:read integrations:read security:read email:read media:read
    agents:read marketing:read contracts:read payments:read lodging:read`.split(/\s+/),
  build: `read create update generate:edit files:read files:write data:read data:write versions:read
    versions:write`.split(/\s+/),
  full: ALL,
};

/** Those of the given scopes that the mode allows, without duplicates. */
export const fitting = (scopes: string[], mode: Mode) =>
  [...new Set(scopes)].filter((scope) => allowedFor(mode).includes(scope));

export const isFull = (scopes: string[], mode: Mode) =>
  allowedFor(mode).every((scope) => scopes.includes(scope));

/** Unticks a group that is fully ticked; otherwise ticks the whole group. */
export function toggleGroup(selected: string[], { scopes }: Group, mode: Mode): string[] {
  const own = fitting(selected, mode);
  if (scopes.every((scope) => own.includes(scope))) return own.filter((scope) => !scopes.includes(scope));
  return fitting([...own, ...scopes], mode);
}

/**
 * Keeps the selected scopes that the new mode allows, or selects all that it allows if none is left. If all defaults
 * for one app were selected, selects the defaults for the account instead.
 */
export function switchMode(selected: string[], next: Mode): string[] {
  if (next === 'account' && DEFAULT_APP.every((scope) => selected.includes(scope)))
    return [...DEFAULT_ACCOUNT];
  const left = fitting(selected, next);
  return left.length ? left : [...allowedFor(next)];
}

type Access =
  | { level: 'none' | 'full' | 'read' }
  /** `groups` are those with at least one of the scopes, `others` is the number of scopes that are in no group. */
  | { level: 'some'; groups: Group['id'][]; others: number };

export function accessOf(given: string[], isOneApp: boolean): Access {
  const scopes = [...new Set(given)].filter((scope) => scope && !['openid', 'email'].includes(scope));
  if (!scopes.length) return { level: 'none' };
  if (isFull(scopes, isOneApp ? 'app' : 'account')) return { level: 'full' };
  if (scopes.every((scope) => scope === 'read' || scope.endsWith(':read'))) return { level: 'read' };
  const groups = GROUPS.filter((group) => group.scopes.some((scope) => scopes.includes(scope)));
  return {
    level: 'some',
    groups: groups.map(({ id }) => id),
    others: scopes.filter((scope) => !ALL.includes(scope)).length,
  };
}
