// One open conversation, with everything that follows its progress. Opening another conversation creates a new object,
// so that what the platform sends late can't reach the wrong conversation.
import { readsInOrder } from '../../../../shared/late-answers.ts';
import { listeners } from '../../../shared/listeners.ts';
import { errorText, lifeOf, readFailure } from '../../host/index.ts';
import { inOwnersWords } from '../model/event-words.ts';
import { readEvent, type RoomEvent } from '../model/room-event.ts';
import { withEvents } from '../model/work-cards.ts';
import { putFirst, type Room } from '../room.ts';
import type { Opening, Summary } from '../routes.ts';
import { t } from '../words.ts';
import { approvals } from './approvals.ts';
import { childJobs, toldJob } from './child-jobs.ts';
import type { Core, ConversationState } from './core.ts';
import { mergeMessages } from './messages.ts';
import { followNews } from './news.ts';
import { outbox } from './outbox.ts';
import { runFollower } from './runs.ts';
import { isTeamAtWork } from './workspace.ts';

const READ_SOON_MS = 250;
const TEAM_READ_MS = 8000;

export type Conversation = ReturnType<typeof openConversation>;

/** `onGone` runs if the platform no longer knows the conversation. */
export function openConversation(room: Room, id: string, { onGone }: { onGone(): void }) {
  const leaving = new AbortController();
  const signal = AbortSignal.any([room.ctx.signal, leaving.signal]);
  const life = lifeOf(signal);
  const changes = listeners();
  const applied = new Set<string>();
  const state: ConversationState = {
    id,
    messages: [],
    cards: [],
    replies: new Map(),
    isLoading: true,
    trouble: '',
    pending: 0,
    busySince: 0,
  };

  const core: Core = {
    room,
    state,
    life,
    signal,
    whileOpen: (answer) =>
      new Promise((resolve, reject) => {
        answer.then(
          (value) => signal.aborted || resolve(value),
          (failure: unknown) => signal.aborted || reject(failure as Error),
        );
      }),
    pause: life.pause,
    changed: () => signal.aborted || changes.tell(),
    takeEvents,
    changeCard(of, change) {
      state.cards = state.cards.map((card) => (card.id === of ? { ...card, ...change } : card));
      core.changed();
    },
    takeMessages: (messages) => void (state.messages = mergeMessages(state.messages, messages)),
    read,
    readSoon,
    named,
  };
  const runs = runFollower(core);
  const jobs = childJobs(core);
  const sending = outbox(core, runs);
  const deciding = approvals(core, runs);
  let hearsNews = false;

  function takeEvents(events: RoomEvent[]) {
    const fresh = events.filter((event) => !event.id || !applied.has(event.id));
    for (const event of fresh) if (event.id) applied.add(event.id);
    if (!fresh.length) return;
    state.cards = withEvents(
      state.cards,
      fresh.map((event) => (event.type.startsWith('child_job_') ? event : inOwnersWords(event))),
    );
    jobs.follow();
  }

  function named(summary: Summary | undefined) {
    if (summary) putFirst(room, summary);
    const { id: next = state.id } = summary ?? {};
    if (next && next !== state.id) {
      if (!state.id) room.drafts.move(next);
      state.id = next;
      room.drafts.keepLast(next);
    }
    if (!state.id || hearsNews) return;
    hearsNews = true;
    void followNews(core, runs);
  }

  const begin = readsInOrder();
  async function read() {
    const isWanted = begin();
    let opening: Opening;
    try {
      opening = await core.whileOpen(room.routes.open(state.id));
    } catch (failure) {
      if (readFailure(failure).status === 404 && !state.messages.length && state.id) {
        onGone();
        return false;
      }
      state.isLoading = false;
      state.trouble = errorText(failure, t('cr_wr_load_failed'));
      core.changed();
      return false;
    }
    if (!isWanted()) return true;
    state.isLoading = false;
    state.trouble = '';
    room.agentId = opening.agentId || room.agentId;
    if (opening.conversations) room.history = opening.conversations;
    state.workspace = opening.workspace ?? state.workspace;
    core.takeMessages(opening.messages);
    sending.takeUpUnanswered();
    takeEvents([
      ...opening.events.map((event) => readEvent(event)),
      ...opening.jobs.map((job) => toldJob(job)),
    ]);
    if (state.cards.some(({ pollError }) => pollError))
      state.cards = state.cards.map((card) => ({ ...card, pollError: '' }));
    named(opening.conversation);
    for (const run of opening.activeRuns) runs.followAgain(run);
    core.changed();
    return true;
  }

  let isReadDue = false;
  function readSoon() {
    if (isReadDue) return;
    isReadDue = true;
    life.later(READ_SOON_MS, () => {
      isReadDue = false;
      void read();
    });
  }

  // at a quit or a sign-out, `leave` isn't called, so this puts unsent messages back into the message box
  life.listen(window, 'pagehide', () => sending.giveBack());
  life.every(TEAM_READ_MS, () => isTeamAtWork(state.workspace) && state.id && read());
  room.drafts.keepLast(id);
  void read();

  return {
    state: state as Readonly<ConversationState>,
    /** Aborted when the conversation is left. */
    signal,
    onChange: changes.add,
    /** Reads again after a failure, when the owner asks for it. */
    retry() {
      state.trouble = '';
      state.isLoading = !state.messages.length;
      core.changed();
      return read();
    },
    send: sending.send,
    sendAgain: sending.sendAgain,
    decide: deciding.decide,
    decisionOn: deciding.decisionOn,
    isWorking: runs.isWorking,
    stop: runs.stopAll,
    leave() {
      sending.giveBack();
      leaving.abort();
    },
  };
}
