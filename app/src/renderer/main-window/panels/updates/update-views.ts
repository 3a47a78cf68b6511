// Panel, gate and side card are each made once and follow the state in place, so that progress moves no focus.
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
