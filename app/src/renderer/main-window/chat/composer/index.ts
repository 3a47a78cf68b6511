// The composer under the conversation: text box, drafts, attachments, and sending.
import './attachments/attachments.css';
import './composer.css';
import './lists/lists.css';
import './queue/queue.css';
import { startAttachmentChips } from './attachments/attachment-chips.ts';
import { startAttachments } from './attachments/attachments.ts';
import { startScreenRegion } from './attachments/screen-region.ts';
import { startVoiceNotes } from './attachments/voice-note.ts';
import { startReceivingFiles } from './attachments/receive-files.ts';
import { onComposerKey } from './composer-keys.ts';
import { startControls } from './controls.ts';
import { startDrafts } from './drafts.ts';
import { handleHistoryKey } from './history.ts';
import { startMentionsAndCommands } from './lists/mentions-and-commands.ts';
import { handleListKey, isListShown, startPopupList } from './lists/popup-list.ts';
import { startMessageQueue } from './queue/message-queue.ts';
import { startMessagesBeingSent } from './messages-being-sent.ts';
import { startSending } from './send-message.ts';
import { startSendingText } from './send-text.ts';
import { startSentPictures } from './sent-pictures.ts';
import { startChatSuggestions } from './suggestions/chat-suggestions.ts';
import { startModelAndDepth } from './working/model-and-depth.ts';
import { startSettingsMenu } from './working/settings-menu.ts';
import { startUsageMeter } from './working/usage-meter.ts';
import { startWorkingMode } from './working/working-mode.ts';

export { boxDraft, editBox } from './box.ts';
export type { SecondBox } from './draft-keeper.ts';
export { drafts, editLater } from './drafts.ts';
export { alsoShownIn, begunWith, drawMessagesBeingSent, nextNew } from './messages-being-sent.ts';
export { fillCommands } from './lists/command-table.ts';
export { toggleComposerMenu, type PopItem } from './lists/popup-list.ts';
export { holdQueueWhile } from './queue/message-queue.ts';
export { checkBeforeSend, steerInSight, steerLiveRun } from './send-message.ts';
export { sendInto, sendText, type SendResult } from './send-text.ts';
export { picturesSentWith } from './sent-pictures.ts';
export { showMessagesOfOtherPages } from './messages-of-other-pages.ts';
export { attachComposerGhost } from './suggestions/suggestions.ts';

/** Functions of features that are built on the composer, and so can't be imported here. */
interface Neighbours {
  loadIntoChat(agentId: string, conversation: string): Promise<void>;
  selectAgent(agentId: string, conversation: string): Promise<void>;
}

export function startComposer({ loadIntoChat, selectAgent }: Neighbours) {
  startDrafts();
  startSending();
  startSendingText({ loadIntoChat, selectAgent });
  startSentPictures();
  startMessagesBeingSent();
  startControls();
  startMessageQueue();
  startChatSuggestions();

  startPopupList();
  startMentionsAndCommands();
  onComposerKey('lists', (event) => (isListShown() ? handleListKey(event) : handleHistoryKey(event)));

  startWorkingMode();
  startModelAndDepth();
  startUsageMeter(loadIntoChat);
  startSettingsMenu();

  startAttachments();
  startAttachmentChips();
  startReceivingFiles();
  startScreenRegion();
  startVoiceNotes();
}
