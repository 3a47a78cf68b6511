// The turns of a conversation: their chapters, what each turn did, how each ended, and going on from an earlier turn.
import './turns.css';
import './turn-views.css';
import { editBox, editLater, picturesSentWith, sendText } from '../composer/index.ts';
import { loadIntoChat } from '../conversations/index.ts';
import { onPlace, place } from '../../ground/place/index.ts';
import { onRunChanged } from '../run/index.ts';
import { rowActions, splitAttachments, transcript, turnTail } from '../transcript/index.ts';
import { state } from '../../ground/window-state.ts';
import { startChapters } from './chapters.ts';
import { startFailedTurns } from './failed-turns.ts';
import { startNextStep } from './next-step.ts';
import { hideBranchNotice, hidePassingNotice, type ChatView } from './turn-actions.ts';
import { markNewestAnswer, offerTurnActions, turnActions } from './turn-buttons.ts';
import { startTurnChips } from './turn-chips.ts';
import { closeTurnViews } from './turn-views.ts';

export type { ChatView } from './turn-actions.ts';
export { markNewestAnswer, offerTurnActions } from './turn-buttons.ts';

export function startTurns() {
  const view = windowsOwnView();
  offerTurnActions(view);
  rowActions.fill('turnActions', turnActions);
  turnTail.fill('newestAnswer', () => markNewestAnswer(view));
  onRunChanged(() => markNewestAnswer(view));
  // when another business is opened, hides a notice about a conversation of the previous one: its button would look for
  // that conversation in the new business (an offer to restore messages is kept until its business is open again)
  onPlace('business', hidePassingNotice);
  onPlace('entered', hideBranchNotice);
  startChapters();
  startNextStep();
  startTurnChips();
  startFailedTurns();
  onPlace('entered', closeTurnViews);
}

function windowsOwnView(): ChatView {
  return {
    transcript: transcript(),
    isBusy: () => state.run.busy,
    reopen: () => loadIntoChat(place.agentId, place.conversationId),
    boxLater() {
      const edit = editLater();
      return (message) => {
        const { text: words, files } = splitAttachments(message);
        const pictures = [...picturesSentWith(message)];
        const again = files.map(({ kind, name, text }) => ({
          ...{ kind, filename: name, text, status: 'ready' as const },
          ...(kind === 'image' && { imageRef: pictures.shift() }),
        }));
        const isShown = edit(({ text, attachments }) => ({
          text: [words, text].filter((part) => part.trim()).join('\n\n'),
          attachments: [...again, ...attachments],
        }));
        if (isShown) editBox({});
      };
    },
    send: (message, id) => sendText(message, '', { id }),
  };
}
