// The status that each card shows. A status that this page knows from its own commands overrides the platform's status.
import { edgesChanged, paintKey } from './board.ts';
import type { Agent } from './records.ts';
import type { Status } from './status-names.ts';
import { agentOfKey, isOff, S, type NodeKey, type Overlay } from './store.ts';
import { waitItems } from './wait-items.ts';

/** An agent's status by the platform's data alone. */
export function opsStatus(agent: Agent | undefined): Status {
  if (!agent) return 'idle';
  if (isOff(agent) || agent.meta.admin_disabled) return 'off';
  const ops = S.ops.get(agent.id);
  if (!ops) return 'idle';
  const state = ops.activity_state;
  if (ops.working_now_count || ['working_now', 'working', 'running'].includes(state)) return 'working';
  if (ops.errors || state === 'error') return 'error';
  if (ops.pending_approvals || waitItems(agent.id).length) return 'attention';
  return ops.ongoing_count || state === 'ongoing' ? 'ongoing' : 'idle';
}

const isOver = ({ until }: Overlay, now = Date.now()) => Boolean(until && until <= now);

/**
 * What a card shows in place of the platform's status. A command of this page takes precedence over work that was
 * started elsewhere.
 */
export function liveOf(key: NodeKey): Overlay | undefined {
  const own = S.live.get(key);
  return own && !isOver(own) ? own : S.passiveLive.get(key);
}

export function statusOf(key: NodeKey): Status {
  const told = liveOf(key)?.status;
  if (told) return told;
  if (key.startsWith('a:')) return opsStatus(agentOfKey(key));
  const sub = S.ephByKey.get(key);
  return sub ? (sub.status === 'running' ? 'working' : sub.status) : 'idle';
}

/** Overrides a card's status until the time `until`; without `until`, until the next override. */
export function setLive(key: NodeKey, patch: Overlay) {
  const own = S.live.get(key);
  const before = own && !isOver(own) ? own : {};
  S.live.set(key, { ...before, ...(patch.status && { until: 0 }), ...patch });
  paintKey(key);
  edgesChanged.tell();
}

/** Removes expired overrides. True if there were any. */
export function dropOverlays(now = Date.now()): boolean {
  const over = [...S.live].filter(([, overlay]) => isOver(overlay, now));
  for (const [key] of over) S.live.delete(key);
  return over.length > 0;
}
