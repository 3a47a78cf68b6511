// Which agents and apps may use a connection or a secret. The platform replaces both lists whole, so each change reads
// them first, and keeps what somebody else has shared. An unreadable list is an error, never empty.
import { route } from '../../../../shared/platform-path.ts';
import { asRecord, asText, type ScreenContext } from '../../host/index.ts';

type Caller = Pick<ScreenContext, 'api' | 'get'>;
type Shared = 'connection' | 'secret';

export interface Grants {
  agents: Set<string>;
  apps: Set<string>;
}

/** For agents and for apps: maps an id to true to share the connection or secret, or to false to stop sharing it. */
type GrantChanges = Record<keyof Grants, Map<string, boolean>>;

export async function readGrants(ctx: Caller, id: string, of?: Shared): Promise<Grants> {
  const { agent_ids, app_ids = [] } = asRecord(await ctx.get(grantsRoute(id, of)));
  return { agents: idsIn(agent_ids), apps: idsIn(app_ids) };
}

/** Changes which agents and apps may use a connection or secret. Returns all that may use it now. */
export async function changeGrants(
  ctx: Caller,
  id: string,
  changes: Partial<GrantChanges>,
  of?: Shared,
): Promise<Grants> {
  const grants = grantsOver(await readGrants(ctx, id, of), changes);
  await ctx.api('PUT', grantsRoute(id, of), { agent_ids: [...grants.agents], app_ids: [...grants.apps] });
  return grants;
}

function grantsOver(now: Grants, changes: Partial<GrantChanges>): Grants {
  const grants = { agents: new Set(now.agents), apps: new Set(now.apps) };
  for (const kind of ['agents', 'apps'] as const)
    for (const [one, isShared] of changes[kind] ?? []) grants[kind][isShared ? 'add' : 'delete'](one);
  return grants;
}

/** What the owner has changed between two states of a picker. */
export function changesBetween(before: Grants, after: Grants): GrantChanges {
  function changed(kind: keyof Grants) {
    const ids = [...before[kind], ...after[kind]];
    const isChanged = (id: string) => before[kind].has(id) !== after[kind].has(id);
    return new Map(ids.filter(isChanged).map((id) => [id, after[kind].has(id)]));
  }
  return { agents: changed('agents'), apps: changed('apps') };
}

/** Shares a connection with one agent, or stops sharing it. */
export const shareWith = (ctx: Caller, id: string, agentId: string, isShared: boolean) =>
  ctx.api('PATCH', grantsRoute(id), { agent_id: agentId, enabled: isShared });

export const readMailboxAgents = async (ctx: Caller, id: string) =>
  idsIn(asRecord(await ctx.get(mailboxRoute(id))).agent_ids);

/** Like `shareWith`, for a mailbox: its route takes the whole list of agents. */
export async function shareMailbox(ctx: Caller, id: string, agentId: string, isShared: boolean) {
  const agents = await readMailboxAgents(ctx, id);
  agents[isShared ? 'add' : 'delete'](agentId);
  await ctx.api('PUT', mailboxRoute(id), { agent_ids: [...agents] });
}

const grantsRoute = (id: string, of: Shared = 'connection') =>
  of === 'secret'
    ? route`/api/connections/secrets/${id}/grants`
    : route`/api/connections/instances/${id}/grants`;
const mailboxRoute = (id: string) => route`/api/connections/imap/${id}/agents`;

function idsIn(list: unknown) {
  if (!Array.isArray(list)) throw new Error('The platform did not say who may use this');
  return new Set(list.map(asText).filter(Boolean));
}
