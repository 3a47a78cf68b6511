// Opens and closes the second conversation, and swaps it with the main one.
import './split-view.css';
import type { ConversationSummary } from '../../../../shared/records/chat.ts';
import type { Followed } from '../../../../shared/run-events.ts';
import { $ } from '../../../shared/element.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { alsoShownIn, drafts, type SecondBox } from '../../chat/composer/index.ts';
import { selectAgent } from '../../chat/conversations/index.ts';
import { makeTranscript } from '../../chat/transcript/index.ts';
import { markNewestAnswer, offerTurnActions, type ChatView } from '../../chat/turns/index.ts';
import { giveMainArea, mainArea, returnFocus, sidePane, widthFor } from '../../ground/layout/index.ts';
import { onLocalWaiting } from '../../ground/notices/index.ts';
import { agentName, isOpen, onPlace, place } from '../../ground/place/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';
import { state } from '../../ground/window-state.ts';
import { visitSideConversation, type SideConversation } from './side-conversation.ts';
import { buildSplitPane, type SplitPane } from './split-pane.ts';

type Named = Pick<ConversationSummary, 'id' | 'title'>;

interface Split {
  agentId: string;
  conversation: Named;
  visit: SideConversation;
  /** The text field. Its text is the conversation's draft, and moves with it to the other pane. */
  box: SecondBox;
}

let built: { pane: SplitPane; view: ChatView } | undefined;
let split: Split | undefined;

export function followSplit() {
  sidePane.shareRoomWith(() => (split && mainArea() === 'chat' ? widthFor('two-chats') : 0));
  alsoShownIn((agentId, conversation) => (shows(agentId, conversation) ? built?.view.transcript : undefined));
  qv2.onRunEvent((told) => visitOf(told)?.hearEvent(told.event));
  qv2.onRunSettled((told) => visitOf(told)?.settle(told));
  onLocalWaiting(() => split?.visit.hearCards());
  qv2.onApprovalsChanged(() => split?.visit.hearBeat());
  onPlace('business', closeSplit);
  // loads the conversation again, because a new sign-in silently ends the connection to every run
  whenSignedIn(() => void (split?.visit.isBusy() && load(split.agentId, split.conversation)), {
    afterMainView: false,
  });
  // closes the split pane if the main pane opens the same conversation, which is never shown twice
  onPlace('entered', () => shows(place.agentId, place.conversationId) && closeSplit());
}

/** Opens a conversation in the split pane, in place of a screen or panel. Resolves once it or its failure is shown. */
export async function openSplit(agentId: string, conversation: Named): Promise<void> {
  if (!agentId || !conversation.id || isOpen(agentId, conversation.id)) return;
  const reading = load(agentId, conversation);
  bringForward();
  await reading;
}

export function toggleSplit() {
  if (split) return build().pane.element.checkVisibility() ? closeSplit() : bringForward();
  const other = state.openAgent.conversations.find(({ id }) => id !== place.conversationId);
  return other && openSplit(place.agentId, other);
}

function closeSplit() {
  if (!split) return;
  endVisit();
  returnFocus(build().pane.element);
  $('view-main').classList.remove('split-on');
  sidePane.measureRoom();
}

function swapSplit() {
  if (!split) return;
  const { agentId, conversation } = split;
  const main = { ...place };
  const title = state.openAgent.conversations.find(({ id }) => id === main.conversationId)?.title;
  void selectAgent(agentId, conversation.id); // `selectAgent` also closes the split pane
  if (main.conversationId) void load(main.agentId, { id: main.conversationId, title });
  $('input').focus();
}

function bringForward() {
  giveMainArea('chat');
  sidePane.closeIfCrowded();
  build().pane.input.focus();
}

const shows = (agentId: string, conversationId: string) =>
  split?.agentId === agentId && split.conversation.id === conversationId;

const visitOf = ({ agentId, conversationId }: Followed) =>
  shows(agentId, conversationId) ? split?.visit : undefined;

function load(agentId: string, conversation: Named) {
  const { pane, view } = build();
  const ids = { agentId, conversationId: conversation.id };
  endVisit();
  const visit = visitSideConversation(ids, {
    transcript: view.transcript,
    onActivity(words, working) {
      pane.showActivity(words, working);
      markNewestAnswer(view);
    },
    retry: () => openSplit(agentId, conversation),
  });
  split = { agentId, conversation, visit, box: drafts.secondBox(ids, pane.showText) };
  localize(pane.who, () => [agentName(agentId), conversation.title?.trim()].filter(Boolean).join(' · '));
  $('view-main').classList.add('split-on');
  sidePane.measureRoom();
  return visit.read();
}

function endVisit() {
  split?.visit.end();
  split?.box.leave();
  split = undefined;
  built?.view.transcript.clear();
}

async function sendSplit() {
  const message = build().pane.input.value.trim();
  if (!split || !message) return;
  const { agentId, conversation, visit, box } = split;
  if (visit.isBusy()) return void visit.sayBusy();
  const id = drafts.idAt({ agentId, conversationId: conversation.id });
  const leaving = box.take(id);
  if (await visit.send(message, id)) leaving.delivered();
  else leaving.giveBack();
}

function build() {
  if (built) return built;
  const pane = buildSplitPane({
    swap: swapSplit,
    close: closeSplit,
    send: sendSplit,
    typed: () => split?.box.changed(pane.input.value),
  });
  const view = chatView(pane);
  offerTurnActions(view);
  view.transcript.onPainted(() => markNewestAnswer(view));
  return (built = { pane, view });
}

/** The second conversation with its text box, as the buttons below its messages need it. */
function chatView(pane: SplitPane): ChatView {
  const sidePlace = {
    get agentId() {
      return split?.agentId ?? '';
    },
    get conversationId() {
      return split?.conversation.id ?? '';
    },
    agentName: () => agentName(sidePlace.agentId),
  };
  return {
    transcript: makeTranscript(pane.messages, sidePlace, {
      onFailure: (failure) => split?.visit.say(() => friendlyError(failure)),
    }),
    name: () => pane.who.textContent,
    isBusy: () => Boolean(split?.visit.isBusy()),
    reopen: async () => split && load(split.agentId, split.conversation),
    boxLater() {
      const { agentId, conversationId } = sidePlace;
      const draft = drafts.draftOf({ agentId, conversationId });
      return (words) => {
        draft.edit(({ text }) => ({ text: text.trim() ? `${words}\n\n${text}` : words }));
        if (shows(agentId, conversationId)) pane.input.focus();
      };
    },
    send: async (message) => ({ ok: Boolean(await split?.visit.send(message)) }),
  };
}
