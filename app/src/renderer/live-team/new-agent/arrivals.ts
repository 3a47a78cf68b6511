// Agents that were just created from this page: their cards are marked as new for a while.
import { ownerWaits } from '../../shared/owner-waits.ts';
import { currentView, setView, shownView } from '../chrome/views.ts';
import { motion } from '../live-model/board.ts';
import { schedAgents, schedOps, watchAgents } from '../live-model/polling.ts';
import { agentKey, S } from '../live-model/store.ts';
import { cardMarks, paintWallCard } from '../team-view/cards.ts';
import { flashWall } from '../team-view/flash.ts';
import { t } from '../words/words.ts';
import { actsWarm } from '../writing/common-actions.ts';
import { readAgents } from '../writing/conversation.ts';

const LASTS = 15 * 60_000;

/** When each new agent was created, by its id. */
const arrived = new Map<string, number>();

function isFresh(id: string): boolean {
  const at = arrived.get(id);
  if (at !== undefined && Date.now() - at > LASTS) arrived.delete(id);
  return arrived.has(id);
}

/** Removes the mark of a new agent once the owner has looked at it. */
export function noLongerFresh(id: string) {
  if (arrived.delete(id)) paintWallCard(id);
}

export function markArrivals() {
  document.documentElement.style.setProperty('--new-word', JSON.stringify(t('newBadge')));
  cardMarks.push(({ id }) => (isFresh(id) ? 'fresh' : ''));
}

/**
 * Marks agents as new and reads the team again. Returns whether the owner has waited for that; only then the caller may
 * bring the new agents into view.
 */
export async function naArrived(ids: string[]): Promise<boolean> {
  const hasWaited = ownerWaits({ inWindow: true });
  for (const id of ids) arrived.set(id, Date.now());
  watchAgents();
  try {
    await readAgents();
  } catch {
    // the next poll brings the new agents
  }
  schedAgents(4000);
  schedOps(0);
  actsWarm();
  const isShown = hasWaited();
  const first = ids.find((id) => S.byId.has(id) && !S.hidden.has(id));
  if (first) {
    setTimeout(() => {
      if (isShown) currentView()?.reveal(first);
      for (const id of ids) {
        flashWall(id);
        motion.flash(agentKey(id), '');
      }
    }, 120);
  }
  return isShown;
}

/** Leaves the view of deliverables, which shows no agents. */
export function showTeam() {
  if (shownView() === 'out') setView('team');
}
