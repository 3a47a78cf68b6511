// How the owner arranges the sidebar: sections, pins, display names, sorting, and changing several agents at once.
import './arrangement.css';
import { $ } from '../../../../shared/element.ts';
import { openMenu } from '../../../../controls/floating-menu.ts';
import { viewMenu } from './arrangement-menus.ts';
import { startBulkBar } from './bulk-bar.ts';
import { newSection } from './naming.ts';
import { startOpenLayout } from './open-layout.ts';

export { managerRow } from './agent-row.ts';
export { arrangedRows, type ListWiring } from './arrangement-view.ts';
export { renderBulkBar } from './bulk-bar.ts';
export { applyNavLayout } from './menu-links.ts';
export { loadSidebarLayout } from './open-layout.ts';

/** Starts the arrangement of the sidebar. `onChange` redraws it; `reloadRoster` also reads the agents first. */
export function startArrangement(given: { onChange: () => void; reloadRoster: () => Promise<void> }) {
  startOpenLayout(given.onChange);
  startBulkBar(given.reloadRoster);
  $('btn-new-section').onclick = () => newSection();
  $('btn-side-view').onclick = () => openMenu($('btn-side-view'), viewMenu());
}
