// The panel, the dialog and the card are built once and updated in place, so that progress doesn't move the focus.
import './updates.css';
import { updateState } from '../../ground/notices/index.ts';
import { paintUpdateGate } from './gate.ts';
import { paintUpdateCard } from './side-card.ts';
import { onUpdateNow } from './update-now.ts';
import { paintUpdatesPanel } from './updates-panel.ts';

export { openUpdates } from './updates-panel.ts';
export { showWhatsNew } from './whats-new.ts';
export { words } from './words.ts';

let isFollowing = false;

export function paintUpdate() {
  if (!isFollowing) onUpdateNow(paintUpdate);
  isFollowing = true;
  const state = updateState();
  if (!state) return;
  paintUpdatesPanel(state);
  paintUpdateGate(state);
  paintUpdateCard(state);
}
