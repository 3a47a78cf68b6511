// The owner's messages on their way: shown at once, and sent one after the other.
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

export function outbox(core: Core, runs: RunFollower) {
  const { state, room } = core;
  /** Not with the platform yet, or not for sure. */
  const waiting = new Map<string, Message>();
  const underWay = new Set<string>();
  let last = Promise.resolve();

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
      if (core.signal.aborted) return;
      core.named(answer.conversation);
      core.takeMessages(answer.messages);
      // an answer without the platform's copy
      const own = state.messages.find((one) => one.key === key);
      if (own?.sent) replace({ ...own, state: 'sent' });
      void runs.follow(answer.runId);
      void runs.follow(answer.followUpRunId);
    } catch (failure) {
      if (core.signal.aborted) return room.drafts.giveBack(state.id, [text]);
      replace({ ...message, state: 'failed', trouble: errorText(failure, t('cr_wr_message_failed')) });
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
    /**
     * At the leave: what hasn't reached the platform joins the draft of this conversation. `isLast`: nobody will be here
     * to hear whether what is under way has arrived.
     */
    giveBack({ isLast = false } = {}) {
      const unsent = [...waiting.values()].filter(({ key }) => isLast || !underWay.has(key));
      room.drafts.giveBack(
        state.id,
        unsent.map(({ text }) => text),
      );
    },
  };
}
