// The arrangement of the open business. Each business has its own keeper, which names it in every call: a change is
// saved where it was made, also when the owner has moved on.
import type { LayoutChange } from '../../../../../shared/records/sidebar-layout.ts';
import { qv2 } from '../../../../shared/qv2.ts';
import { t } from '../../../../words/lookup.ts';
import { businesses } from '../../../ground/businesses/index.ts';
import { sayAside } from '../../run/index.ts';
import { keepLayout, type LayoutKeeper } from './layout-saving.ts';

const keepers = new Map<string, LayoutKeeper>();
let onChange: () => void;

export function startOpenLayout(redraw: () => void) {
  onChange = redraw;
  window.addEventListener('pagehide', () => keepers.forEach((keeper) => void keeper.saveNow()));
}

export const sideLayout = () => openKeeper().layout();

/** The one way to change the arrangement: it shows at once and is saved a moment later. */
export const sideChanged = (change: LayoutChange) => openKeeper().change(change);

export const loadSidebarLayout = () => openKeeper().load();

function openKeeper() {
  const businessId = businesses.selected;
  const keeper =
    keepers.get(businessId) ??
    keepLayout({
      read: () => qv2.sidebarLayout(businessId),
      save: (layout) => qv2.sidebarSave(layout, businessId),
      onChange,
      onNotSaved: () => sayAside(() => t('side_save_failed')),
    });
  keepers.set(businessId, keeper);
  return keeper;
}
