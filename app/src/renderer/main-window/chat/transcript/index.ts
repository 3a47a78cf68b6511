// The transcript of the open conversation, and the hooks with which other features add to it.
import './transcript.css';
import type { RunSettled } from '../../../../shared/run-events.ts';
import { appInfo } from '../../../shared/app-info.ts';
import { $, el } from '../../../shared/element.ts';
import { knowPlatformOrigin } from '../../../shared/chat-markdown/media-address.ts';
import { readOut } from '../../../shared/read-out.ts';
import { whenIdle } from '../../../shared/when-idle.ts';
import { localize } from '../../../words/bound-texts.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { failedNote, loadingNote } from '../../../controls/load-notes.ts';
import { t } from '../../../words/lookup.ts';
import { agentName, onPlace, place, whenOpened, whenSettled } from '../../ground/place/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';
import { userTextOf } from './attachments.ts';
import { actionButton, copyButton } from './message-actions.ts';
import { rowActions, type TranscriptPlace } from './message-row.ts';
import { idOf, isOwners } from './patch-rule.ts';
import { wordsOf } from './rows-out-of-sight.ts';
import { openingCards } from './start-cards.ts';
import { makeTranscript, type Transcript } from './transcript.ts';
import { besideRows, turnTail } from './turn-tail.ts';

export { splitAttachments, userTextOf } from './attachments.ts';
export { actionButton, nameButtonsBy } from './message-actions.ts';
export { rowActions, whenReplyDrawn, type MessageRow, type TranscriptPlace } from './message-row.ts';
export { hasMessageAfter } from './message-list.ts';
export { idOf, isOwners } from './patch-rule.ts';
export { goToNewestMessage } from './steps-by-keys.ts';
export { makeTranscript, type StreamedReply, type Transcript } from './transcript.ts';
export { besideRows, turnTail } from './turn-tail.ts';

/** Functions of features that are built on the transcript, so the transcript can't import them. */
interface Neighbours {
  /** The draft in the composer's text box. */
  boxDraft(): { text: string };
  editBox(change: { text: string }): void;
  /** Shows a temporary message in the line under the transcript. */
  sayAside(words: () => string): void;
}

const loadingShownAfterMs = 250;

const openPlace: TranscriptPlace = {
  get agentId() {
    return place.agentId;
  },
  get conversationId() {
    return place.conversationId;
  },
  agentName: () => agentName(place.agentId),
};

let started: { transcript: Transcript; neighbours: Neighbours };

/** The window's main transcript, which is emptied whenever another conversation is opened. */
export const transcript = () => started.transcript;

export function startTranscript(neighbours: Neighbours) {
  const scroller = localize($('messages'), () => t('transcript_label'), 'ariaLabel');
  scroller.role = 'region';
  started = {
    neighbours,
    transcript: makeTranscript(scroller, openPlace, {
      onFailure: (failure) => neighbours.sayAside(() => friendlyError(failure)),
      paintBeside: () => besideRows.run(),
      paintTail: (tail) => turnTail.run({ tail }),
    }),
  };
  whenSignedIn(async () => knowPlatformOrigin((await appInfo()).platform_origin), { afterMainView: false });

  onPlace('entered', () => transcript().clear());
  whenOpened.fill('messages', (answer) => {
    if (!answer) return;
    transcript().open(answer.messages ?? []);
    if (!answer.messages?.length && !answer.active_run) renderStart();
  });
  whenSettled.fill('messages', paintSettled);

  rowActions.fill('copy', ({ bar, message }) => bar.append(copyButton('copy', message.content)));
  rowActions.fill('editAndResend', ({ bar, message, place: rowsPlace }) => {
    if (!isOwners(message) || idOf(message) || rowsPlace !== openPlace) return;
    bar.append(actionButton('refresh', 'edit_resend', () => addToBox(userTextOf(message.content))));
  });
}

/** Adds the words after what is already typed. */
function addToBox(words: string) {
  const typed = started.neighbours.boxDraft().text.trimEnd();
  started.neighbours.editBox({ text: typed ? `${typed}\n\n${words}` : words });
}

export function renderStart() {
  transcript().showInstead(openingCards((request) => started.neighbours.editBox({ text: request })));
}

/** Shows "loading" after a short delay, so that it doesn't flash. `waitedMs` of the delay have already passed. */
export function renderChatLoading(waitedMs = 0) {
  const note = loadingNote();
  note.classList.add('chat-loading');
  transcript().showInstead(note, Math.max(loadingShownAfterMs - waitedMs, 0));
}

export function renderChatFailure(failure: unknown, retry?: () => unknown) {
  transcript().showInstead(failedNote(failure, retry));
}

/** Shows a failure under the newest row, until the conversation's messages have been read again. */
export function appendFailure(words: () => string): HTMLElement {
  const note = failureLine(words);
  transcript().add(note);
  return note;
}

export function failureLine(words: () => string): HTMLElement {
  const line = el('p', 'transcript-failure', words);
  line.role = 'alert';
  return line;
}

/** Shows the messages of a run that has ended. If the platform sent no messages, the rows stay as they are. */
function paintSettled({ messages, error }: RunSettled) {
  if (error) appendFailure(() => `${t('transcript_not_refreshed')} ${friendlyError(error)}`);
  else if (messages) {
    transcript().paint(messages);
    readAnswerOut();
  }
}

/** Lets a screen reader read the agent's whole reply: it says nothing while the reply is still growing. */
function readAnswerOut() {
  const answer = transcript().rows().at(-1);
  if (!answer || isOwners(answer.message)) return;
  // waits until the page is idle, because reading the text at once would lay out the page an extra time
  whenIdle(() => answer.element.isConnected && readOut(wordsOf(answer)));
}
