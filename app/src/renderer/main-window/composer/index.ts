// The box under the conversation: writing, keeping what was written, and sending it.
import './composer.css';
import { startControls } from './controls.ts';
import { startDrafts } from './drafts.ts';
import { startSending } from './send-message.ts';

export { boxDraft, editBox, onBoxEdited, paintWithBox } from './box.ts';
export { onComposerKey } from './composer-keys.ts';
export { drafts } from './drafts.ts';
export { checkBeforeSend, queueNotesWith, steerLiveRun } from './send-message.ts';
export { addToSend, sendText, type SendResult } from './send-text.ts';

export function startComposer() {
  startDrafts();
  startSending();
  startControls();
}
