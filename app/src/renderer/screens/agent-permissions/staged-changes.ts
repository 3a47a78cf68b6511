// Unsaved changes in the grids. An entry always differs from the platform's value.
import type { Matrix } from './matrix.ts';

export interface Staged {
  /** Maps an agent, and then a capability, to whether the agent has the capability. */
  capabilities: Record<string, Record<string, boolean>>;
  /** Maps a WhatsApp group to the agent that the owner has chosen for it. */
  groups: Record<string, string>;
  /** Maps a connection, and then an agent, to whether the agent may use the connection. */
  grants: Record<string, Record<string, boolean>>;
}

export const nothingStaged = (): Staged => ({ capabilities: {}, groups: {}, grants: {} });

export const countOf = ({ capabilities, groups, grants }: Staged) =>
  Object.keys(groups).length +
  [capabilities, grants]
    .flatMap((table) => Object.values(table))
    .reduce((sum, row) => sum + Object.keys(row).length, 0);

/** The value that a switch shows: the staged one, else the platform's. */
export const valueOf = (table: Staged['grants'], row: string, key: string, held: boolean) =>
  table[row]?.[key] ?? held;

/** Stages the opposite of the shown value, or removes the entry if that is the platform's value. */
export function toggle(table: Staged['grants'], row: string, key: string, held: boolean) {
  const wanted = !valueOf(table, row, key, held);
  const { [key]: _, ...others } = table[row] ?? {};
  const left = wanted === held ? others : { ...others, [key]: wanted };
  if (Object.keys(left).length) table[row] = left;
  else delete table[row];
}

export function chooseHandler({ groups }: Staged, jid: string, agentId: string, held: string) {
  if (agentId === held) delete groups[jid];
  else groups[jid] = agentId;
}

/** Returns the staged changes that still differ from the platform's values, after these were read again. */
export function stillStaged(staged: Staged, matrix: Matrix): Staged {
  const left = nothingStaged();
  const agents = new Set(matrix.agents.map(({ id }) => id));
  const keep = (table: Staged['grants'], row: string, key: string, value: boolean) =>
    void ((table[row] ??= {})[key] = value);

  for (const [agent, values] of Object.entries(staged.capabilities))
    for (const [key, value] of Object.entries(values))
      if (agents.has(agent) && matrix.capabilities.some((one) => one.key === key))
        if (value !== isCapable(matrix, agent, key)) keep(left.capabilities, agent, key, value);
  for (const { jid, handler } of matrix.groups) {
    const wanted = staged.groups[jid];
    if (wanted !== undefined && wanted !== handler && agents.has(wanted)) left.groups[jid] = wanted;
  }
  for (const { id, granted } of matrix.connections)
    for (const [agent, value] of Object.entries(staged.grants[id] ?? {}))
      if (agents.has(agent) && value !== granted.includes(agent)) keep(left.grants, id, agent, value);
  return left;
}

export const isCapable = ({ capState }: Matrix, agent: string, key: string) =>
  capState[agent]?.[key] === true;
