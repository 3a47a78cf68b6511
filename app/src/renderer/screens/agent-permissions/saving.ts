// Saves the staged changes: capabilities and groups in one call, then each connection in its own. Removes from `staged`
// whatever was saved, even if a later call fails.
import type { ScreenContext } from '../host/index.ts';
import { changeGrants } from '../kits/connections/index.ts';
import type { Matrix } from './matrix.ts';
import type { Staged } from './staged-changes.ts';

export const MATRIX = '/api/agents/permissions-matrix';

export async function saveStaged(
  ctx: ScreenContext,
  matrix: Matrix,
  staged: Staged,
  part: { failing: string },
) {
  const groups = matrix.groups.flatMap(({ jid, number, host }) => {
    const agent_id = staged.groups[jid];
    return agent_id === undefined ? [] : { jid, number, host_agent_id: host, agent_id };
  });
  part.failing = 'acc_perms_save_failed';
  await ctx.api('SET', MATRIX, { capabilities: staged.capabilities, groups });
  staged.capabilities = {};
  staged.groups = {};

  part.failing = 'acc_perms_share_failed';
  for (const [id, changes] of Object.entries(staged.grants)) {
    if (matrix.connections.some((one) => one.id === id))
      await changeGrants(ctx, id, { agents: new Map(Object.entries(changes)) });
    delete staged.grants[id];
  }
}
