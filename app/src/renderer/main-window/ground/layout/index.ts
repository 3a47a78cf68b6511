// The frame of the main view, and what features need to know about it. This folder depends on no feature.
import './notices.css';
import './panes.css';
import { startLinks } from './links.ts';
import { startNoticeBar } from './notices.ts';
import { startOverlays } from './overlays.ts';
import { startSidebarFold } from './sidebar-fold.ts';
import { startWorkspace } from './workspace-pane.ts';

export type { DestinationId } from '../../../commands.ts';
export { destinations } from './destinations.ts';
export { makeGrip, setSize } from './grip.ts';
export { openInBrowser, previewLinksWith } from './links.ts';
export {
  giveMainArea,
  hasMainArea,
  isChatShown,
  mainArea,
  onMainArea,
  showChat,
  widthFor,
  type MainArea,
} from './main-area.ts';
export { hideNotice, leaveNotice, showNotice, showPassingNotice, type Notice } from './notices.ts';
export { clearOverlays, isDialogOpen, isOverlayOpen, onOverlays, topOverlay } from './overlays.ts';
export { isPageInSight, placedPage } from './placed-page.ts';
export { returnFocus } from './return-focus.ts';
export { onLayoutReset, resetLayout } from './reset-layout.ts';
export { scrollFromTitle } from './scroll-from-title.ts';
export { sidePane, type SideTab } from './side-pane.ts';
export { hasRoomFor, sideFold } from './sidebar-fold.ts';
export {
  VIEW_REFRESH,
  closeWorkspace,
  currentView,
  offerPanel,
  onPanel,
  openPanel,
  refreshPanel,
  refreshWith,
  tellingAfterLeave,
  untilPanelLeaves,
} from './workspace-pane.ts';

export function startLayout() {
  startOverlays();
  startLinks();
  startSidebarFold();
  startWorkspace();
  startNoticeBar();
}
