// The owner's messages on their way: shown at once, and sent one after the other.
import { NO_ANSWER } from '../../../../shared/no-answer.ts';
import { isUnsure } from '../../../shared/unanswered.ts';
import { errorText } from '../../host/index.ts';
import { t } from '../words.ts';
import type { Core } from './core.ts';
import { ownMessage, type Message } from './messages.ts';
import type { RunFollower } from './runs.ts';

export interface Outgoing {
  text: string;
  imageRefs?: string[];
  /** The route of what the owner looks at beside the conversation, when the message leaves. */
  product(): string;
}

/** Also those of a conversation that was left since. */
const underWay = new Set<string>();

export function outbox(core: Core, runs: RunFollower) {
  const { state, room } = core;
  /** Not with the platform yet, or not for sure. */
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

  /** Under its old id, so that the platform takes it once. */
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
    if (core.signal.aborted) return; // `giveBack` has it
    state.pending++;
    state.busySince ||= Date.now();
    underWay.add(key);
    room.drafts.leaves({ id: key, conversation: state.id, text, imageRefs: sent?.imageRefs ?? [] });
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
      room.drafts.isSettled(key);
      if (core.signal.aborted) return;
      core.named(answer.conversation);
      core.takeMessages(answer.messages);
      // an answer without the platform's copy
      const own = state.messages.find((one) => one.key === key);
      if (own?.sent) replace({ ...own, state: 'sent' });
      void runs.follow(answer.runId);
      void runs.follow(answer.followUpRunId);
    } catch (failure) {
      if (!isUnsure(failure)) room.drafts.isSettled(key);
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
    /** The conversation was read: what left it earlier is there by now, or stands there to be sent once more. */
    takeUpLeft() {
      for (const { id, text, imageRefs } of room.drafts.leftIn(state.id)) {
        const known = state.messages.find(({ key }) => key === id);
        if (known && !known.sent) room.drafts.isSettled(id);
        if (known || underWay.has(id)) continue;
        const message = failed(
          ownMessage(id, text, imageRefs),
          Object.assign(new Error('No answer came'), { code: NO_ANSWER }),
        );
        waiting.set(id, message);
        state.messages = [...state.messages, message];
      }
    },
    /** At the leave: what hasn't left joins the draft of this conversation. */
    giveBack() {
      const left = new Set(room.drafts.leftIn(state.id).map(({ id }) => id));
      const unsent = [...waiting.values()].filter(({ key }) => !left.has(key));
      room.drafts.giveBack(
        state.id,
        unsent.map(({ text }) => text),
      );
    },
  };
}
