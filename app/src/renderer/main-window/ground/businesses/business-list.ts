import { MAIN_BUSINESS, type Business, type BusinessList } from '../../../../shared/records/basics.ts';
import { tellBusinessOpened } from '../../../shared/account.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { mayRebuildScreens } from '../../../shared/unsaved-work.ts';
import { moveToBusiness, stillHere } from '../place/index.ts';
import { openMainView, whenSignedIn } from '../sign-in/index.ts';
import { onViewShown, shownView } from '../views.ts';
import { state } from '../window-state.ts';
import { businesses } from './open-business.ts';
import { markSwitching, paintFailedRead, paintReading, paintSwitcher, saySwitchFailed } from './switcher.ts';

let openAgents: () => Promise<void>;
let lastSwitch = Promise.resolve();
/** The answer to the first request, which is sent before the page knows who is signed in. */
let early: Promise<BusinessList | undefined> | undefined;

/** Starts to read the businesses. `openAgents` loads the agents of a business that was just opened. */
export function startBusinesses(given: { openAgents: () => Promise<void> }) {
  openAgents = given.openAgents;
  early = qv2.businessList().catch(() => undefined); // if it fails, the list is asked for again
  // by the time the owner has signed in, or the platform can be reached again, the answer may be out of date
  onViewShown(() => void (shownView() === 'view-main' || (early = undefined)));
  whenSignedIn(loadBusinesses, { afterMainView: true });
  window.addEventListener('desktop-run-ended', () => {
    rereadBusinesses().catch((failure) => console.error('The businesses were not read again', failure));
  });
}

/** Reads the businesses. If reading fails, the switcher says so and offers to try again. */
async function loadBusinesses(): Promise<void> {
  businesses.ready = false;
  paintReading();
  try {
    const known = await early;
    early = undefined;
    const isOwners = known?.chosen_by === String(state.user?.id);
    const { businesses: items = [], selected } = isOwners ? known : await qv2.businessList();
    const open = items.find(({ id }) => id === selected) ?? items[0];
    // the main process sends the id of the open business with every call, so it has to know which one this is
    if (open && open.id !== selected) await qv2.businessSelect(open.id);
    Object.assign(businesses, { items, selected: open?.id ?? MAIN_BUSINESS, ready: true });
    paintSwitcher(switchBusiness);
  } catch (failure) {
    // begins anew, since other parts have meanwhile asked about the main business, not knowing which one is open
    paintFailedRead(failure, () => openMainView(state.user!));
  }
}

/** Opens another business. Resolves once its agents are loaded, or the owner was told why it didn't open. */
export function switchBusiness(id: string): Promise<void> {
  lastSwitch = lastSwitch.then(() => open(id));
  return lastSwitch;
}

/** A promise that resolves once no change of business is under way. */
export const switchesDone = () => lastSwitch;

async function open(id: string) {
  if (id === businesses.selected || !(await mayRebuildScreens())) return;
  markSwitching(true);
  try {
    await qv2.businessSelect(id);
  } catch (failure) {
    saySwitchFailed(failure);
    return;
  } finally {
    markSwitching(false);
  }
  moveToBusiness(() => (businesses.selected = id));
  tellBusinessOpened(id);
  paintSwitcher(switchBusiness);
  await openAgents();
}

/** Reads the businesses again, because agents may have added or renamed one. The open business stays open. */
export async function rereadBusinesses(): Promise<void> {
  if (!businesses.ready) return;
  const here = stillHere('business');
  const before = businesses.items;
  const { businesses: items = [] } = await qv2.businessList();
  if (!here() || JSON.stringify(items) === JSON.stringify(businesses.items)) return;
  // the owner has added or renamed a business meanwhile, which this list may not contain
  if (businesses.items !== before) return rereadBusinesses();
  changeList(items);
}

/** Puts a business that the owner has just added or renamed into the list. */
export function takeBusiness(saved: Business) {
  const { items } = businesses;
  const at = items.findIndex(({ id }) => id === saved.id);
  changeList(at < 0 ? [...items, saved] : items.with(at, saved));
}

function changeList(items: Business[]) {
  businesses.items = items;
  paintSwitcher(switchBusiness);
  window.dispatchEvent(new Event('desktop-businesses-changed'));
}
