// The owner's groups of conversations. Groups belong to the business, so every agent's list shows the same groups.
import { listeners } from '../../../shared/listeners.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { stateOfVisit } from '../../ground/place/index.ts';
import { sayAside } from '../run/index.ts';
import { makeGroupKeeper, type GroupChange } from './group-keeper.ts';

export const MAX_GROUPS = 30;

const changed = listeners();

// each business has its own keeper, so a change is stored in the business where it was made
const keeper = stateOfVisit('business', () => {
  const own = qv2OfOpenBusiness();
  return makeGroupKeeper({
    read: own.sidebarGroups,
    write: own.setSidebarGroups,
    onChanged: changed.tell,
    onRefused: (failure) => sayAside(() => friendlyError(failure)),
  });
});

export const onGroupsChanged = changed.add;
export const sidebarGroups = () => keeper().shown();
export const wereGroupsAsked = () => keeper().wasAsked();

/** Reads the groups again before they are next shown, as an agent may have changed them. */
export const markGroupsStale = () => keeper().markStale();

/** Reads the groups once for each business, and again after `markGroupsStale`. Never throws. */
export const loadSidebarGroups = () => keeper().sync();

export function addGroup(name: string) {
  const id = `g_${Array.from({ length: 8 }, () => Math.floor(Math.random() * 36).toString(36)).join('')}`;
  return changeGroups((groups) => (groups.length < MAX_GROUPS ? [...groups, { id, name }] : groups));
}

export function renameGroup(id: string, name: string) {
  return changeGroups((groups) => groups.map((group) => (group.id === id ? { ...group, name } : group)));
}

export function deleteGroup(id: string) {
  return changeGroups((groups) => groups.filter((group) => group.id !== id));
}

async function changeGroups(change: GroupChange) {
  const own = keeper();
  await own.change(change);
  if (own.waitsForReading()) sayAside(() => t('grp_held'));
}
