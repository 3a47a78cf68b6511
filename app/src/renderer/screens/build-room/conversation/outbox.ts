// Sends the owner's messages: they are shown at once, and sent one after the other.
import { NO_ANSWER } from '../../../../shared/no-answer.ts';
import { isUnsure } from '../../../shared/unanswered.ts';
import { errorText } from '../../host/index.ts';
import { t } from '../words.ts';
import type { Core } from './core.ts';
import { ownMessage, type Message } from './messages.ts';
import type { RunFollower } from './runs.ts';

interface Outgoing {
  text: string;
  imageRefs?: string[];
  /** Returns the path of the result beside the conversation, at the time of sending. */
  product(): string;
}

/** The ids of messages being sent, also in conversations that the owner has left. */
const underWay = new Set<string>();

export function outbox(core: Core, runs: RunFollower) {
  const { state, room } = core;
  /** Messages that the platform hasn't confirmed. */
  const waiting = new Map<string, Message>();
  let last = Promise.resolve();

  const failed = (message: Message, failure: unknown): Message => ({
    ...message,
    state: 'failed',
    trouble: errorText(failure, t('cr_wr_message_failed')),
  });

  function send({ text, imageRefs = [], product }: Outgoing) {
    const message = ownMessage(`workroom_${crypto.randomUUID()}`, text, imageRefs);
    state.messages = [...state.messages, message];
    enqueue(message, product);
  }

  /** Keeps the message's id, so that the platform accepts it only once. */
  function sendAgain(message: Message, product: Outgoing['product']) {
    const again: Message = { ...message, state: 'sending', trouble: '' };
    replace(again);
    enqueue(again, product);
  }

  function enqueue(message: Message, product: Outgoing['product']) {
    waiting.set(message.key, message);
    core.changed();
    last = last.then(() => deliver(message, product));
  }

  function replace(message: Message) {
    state.messages = state.messages.map((one) => (one.key === message.key ? message : one));
  }

  async function deliver(message: Message, product: Outgoing['product']) {
    const { key, text, requestId, sent } = message;
    if (core.signal.aborted) return; // `giveBack` has put the text back into the message box
    state.pending++;
    state.busySince ||= Date.now();
    underWay.add(key);
    room.drafts.keepUnanswered({ id: key, conversation: state.id, text, imageRefs: sent?.imageRefs ?? [] });
    core.changed();
    try {
      const answer = await room.routes.send({
        text,
        conversationId: state.id,
        requestId,
        imageRefs: sent?.imageRefs ?? [],
        product: product(),
      });
      waiting.delete(key);
      room.drafts.forgetUnanswered(key);
      if (core.signal.aborted) return;
      core.named(answer.conversation);
      core.takeMessages(answer.messages);
      // the platform's answer may lack the message itself, so the local copy is marked as sent
      const own = state.messages.find((one) => one.key === key);
      if (own?.sent) replace({ ...own, state: 'sent' });
      void runs.follow(answer.runId);
      void runs.follow(answer.followUpRunId);
    } catch (failure) {
      if (!isUnsure(failure)) room.drafts.forgetUnanswered(key);
      if (!core.signal.aborted) replace(failed(message, failure));
      else if (!isUnsure(failure)) room.drafts.giveBack(state.id, [text]);
    } finally {
      underWay.delete(key);
      state.pending--;
      if (!state.pending && !runs.isWorking()) state.busySince = 0;
      core.changed();
    }
  }

  return {
    send,
    sendAgain,
    /** Call this after reading the conversation: sent messages that the platform doesn't have are shown as failed. */
    takeUpUnanswered() {
      for (const { id, text, imageRefs } of room.drafts.unansweredIn(state.id)) {
        const known = state.messages.find(({ key }) => key === id);
        if (known && !known.sent) room.drafts.forgetUnanswered(id);
        if (known || underWay.has(id)) continue;
        const message = failed(
          ownMessage(id, text, imageRefs),
          Object.assign(new Error('No answer came'), { code: NO_ANSWER }),
        );
        waiting.set(id, message);
        state.messages = [...state.messages, message];
      }
    },
    /** Puts unsent messages back into the conversation's message box. */
    giveBack() {
      const left = new Set(room.drafts.unansweredIn(state.id).map(({ id }) => id));
      const unsent = [...waiting.values()].filter(({ key }) => !left.has(key));
      room.drafts.giveBack(
        state.id,
        unsent.map(({ text }) => text),
      );
    },
  };
}
