// The sidebar arrangement of the open business. `keepers` has an object for each business, which saves the changes
// made there, even after the owner has opened another business.
import type { BusinessCalls } from '../../../../../shared/channels.ts';
import type { LayoutChange } from '../../../../../shared/records/sidebar-layout.ts';
import { t } from '../../../../words/lookup.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { sayAside } from '../../run/index.ts';
import { keepLayout, type LayoutKeeper } from './layout-saving.ts';

const keepers = new Map<BusinessCalls, LayoutKeeper>();
let onChange: () => void;

export function startOpenLayout(redraw: () => void) {
  onChange = redraw;
  window.addEventListener('pagehide', () => keepers.forEach((keeper) => keeper.saveLast()));
}

/** The arrangement of the open business. Call this before a wait: afterwards, another one may be open. */
export const layoutHere = () => openKeeper();

export const sideLayout = () => openKeeper().layout();

/** Makes any change to the arrangement: shows it at once and saves it a moment later. */
export const sideChanged = (change: LayoutChange) => openKeeper().change(change);

export const loadSidebarLayout = () => openKeeper().load();

function openKeeper() {
  const own = qv2OfOpenBusiness();
  const keeper =
    keepers.get(own) ??
    keepLayout({
      read: own.sidebarLayout,
      save: own.sidebarSave,
      onChange,
      onNotSaved: () => sayAside(() => t('side_save_failed')),
    });
  keepers.set(own, keeper);
  return keeper;
}
