// Work that agents hand on in runs that weren't started from this page, but by another screen, a schedule or an agent.
import { dataArrived, layoutNow, motion } from '../live-model/board.ts';
import { nowRef } from '../live-model/clock.ts';
import { FINAL_DEL, type PassiveDelegation } from '../live-model/mission-records.ts';
import type { Delegation } from '../live-model/records.ts';
import { mapDelStatus } from '../live-model/status-names.ts';
import { S, type Overlay, agentKey } from '../live-model/store.ts';
import { normName } from '../page/text.ts';
import { t } from '../words/words.ts';
import { goalTick, matchMate, queuedTick } from './delegations.ts';

const PASSIVE_ACTIVE: ReadonlySet<string> = new Set(['queued', 'running', 'active', 'awaiting_user_input']);
const FRESH_MS = 2 * 3600_000;
const FADE_MS = 7000;

export function computePassive() {
  const ownWork = new Set([...S.missions.values()].flatMap(({ dels }) => [...dels.keys()]));
  for (const id of ownWork) S.passiveSeen.delete(id);

  const active = new Set<string>();
  for (const row of S.dels) {
    if (ownWork.has(row.id) || !isActive(row)) continue;
    active.add(row.id);
    S.passiveSeen.set(row.id, passiveOf(row, S.passiveSeen.get(row.id)));
  }
  const now = Date.now();
  for (const [id, delegation] of S.passiveSeen) {
    if (active.has(id)) continue;
    if (!delegation.fadeAt) fade(delegation, now);
    else if (delegation.fadeAt <= now) S.passiveSeen.delete(id);
  }

  const all = [...S.passiveSeen.values()];
  const going = all.filter(({ fadeAt }) => !fadeAt);
  S.passive = {
    mates: going.filter(({ eph }) => !eph),
    eph: going.filter(({ eph }) => eph),
    fading: all.filter(({ fadeAt }) => fadeAt),
  };
  const { mates, eph, fading } = S.passive;
  S.passiveLive = new Map([...mates, ...eph, ...fading].map((one) => [one.key, overlayOf(one)]));
}

function isActive({ status, created, parentId }: Delegation) {
  const isFresh = created > 0 && nowRef() - created <= FRESH_MS;
  return PASSIVE_ACTIVE.has(status) && isFresh && S.byId.has(parentId) && !S.hidden.has(parentId);
}

function passiveOf(row: Delegation, known?: PassiveDelegation): PassiveDelegation {
  const { id, parentId, goal } = row;
  const isOwnName = normName(row.name) === normName(S.byId.get(parentId)?.name);
  const name = isOwnName ? '' : row.name;
  const targetId = name && matchMate(parentId, name);
  const key = targetId ? agentKey(targetId) : `e:${id}`;
  const fresh = {
    parentId,
    name,
    goal,
    targetId,
    key,
    eph: !targetId,
    status: mapDelStatus(row.status),
    fadeAt: 0,
  };
  return Object.assign(known ?? { id, passive: true as const, doneAt: 0 }, fresh);
}

function fade(delegation: PassiveDelegation, now: number) {
  const row = S.delById.get(delegation.id);
  const state = row ? mapDelStatus(row.status) : 'done';
  const status = FINAL_DEL.has(state) ? state : 'done';
  Object.assign(delegation, { status, doneAt: now, fadeAt: now + FADE_MS });
  setTimeout(() => motion.pulseDel(delegation, true, status === 'done' ? 'A' : 'R'), 80);
}

function overlayOf({ status, goal }: PassiveDelegation): Overlay {
  switch (status) {
    case 'running':
      return { status: 'working', ticker: goalTick(goal) };
    case 'queued':
      return { status: 'queued', ticker: queuedTick(goal) };
    case 'input':
      return { status: 'input', ticker: t('tk_input') };
    case 'done':
      return { status: 'done', ticker: t('tk_delegDone') };
    default:
      return { status: 'failed', ticker: t('tk_delegFail') };
  }
}

/** Call after the agents, their current activities or the work that they hand on have been read and stored. */
export function onDataChanged() {
  computePassive();
  layoutNow();
  dataArrived.tell();
}
