// What the main process tells the window: what needs the owner, what to open, the permission mode, and updates.
import './permission-mode.css';
import { startLocalWaiting } from './local-waiting.ts';
import { startModePill } from './mode-pill.ts';
import { startOpeningFromOutside, type Places } from './open-from-outside.ts';
import { startUpdateLine } from './update-line.ts';
import { startWaitingNotices } from './waiting-notices.ts';

export { noteCardInSight } from './waiting-notices.ts';
export {
  agentWaitsHere,
  conversationWaitsHere,
  localWaiting,
  localWaitingTitle,
  onLocalWaiting,
} from './local-waiting.ts';
export { onBypassMinute } from './mode-pill.ts';
export {
  bypassUntilText,
  markModeInForce,
  modeRow,
  withLongBypass,
  type ChooseMode,
} from './permission-mode.ts';
export {
  onUpdateState,
  refreshUpdateState,
  takeUpdateState,
  updateFailure,
  updateState,
  updateStateLine,
} from './update-line.ts';

export function startNotices(places: Places) {
  startOpeningFromOutside(places);
  startLocalWaiting();
  startWaitingNotices();
  startModePill();
  startUpdateLine();
}
