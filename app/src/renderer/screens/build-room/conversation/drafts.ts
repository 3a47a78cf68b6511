// The unsent text of each conversation, and which conversation was open last. Both are still there after a sign-out.
import { storeChoice, storedChoice, storedList } from '../../../shared/stored-choices.ts';

/**
 * A message that the platform hasn't confirmed. If it is sent again with the same id, even after a restart, it still
 * arrives only once.
 */
interface UnansweredMessage {
  id: string;
  conversation: string;
  text: string;
  imageRefs: string[];
}

export function drafts(account: string) {
  const keyOf = (conversation: string) => `qve.workroom.draft.v1:${account}:${conversation || 'new'}`;
  const leftKey = `qve.workroom.left.v1:${account}`;
  const lastKey = `ck:workroom:conv:${account}`;

  const read = (conversation: string) => storedChoice(keyOf(conversation)) ?? '';
  const write = (conversation: string, text: string) =>
    storeChoice(keyOf(conversation), text.trim() ? text : null);

  const allUnanswered = () => storedList<UnansweredMessage>(leftKey);
  const storeUnanswered = (all: UnansweredMessage[]) =>
    storeChoice(leftKey, all.length ? JSON.stringify(all) : null);

  return {
    read,
    write,
    /** Puts unsent texts back into the conversation's message box, in front of what was typed since. */
    giveBack(conversation: string, texts: string[]) {
      if (texts.length) write(conversation, [...texts, read(conversation)].filter(Boolean).join('\n\n'));
    },
    /** Call this when a new conversation has got its id: its unsent text and unconfirmed messages move to that id. */
    move(conversation: string) {
      const text = read('');
      write('', '');
      if (text) write(conversation, text);
      storeUnanswered(allUnanswered().map((one) => (one.conversation ? one : { ...one, conversation })));
    },
    unansweredIn: (conversation: string) =>
      allUnanswered().filter((one) => one.conversation === conversation),
    keepUnanswered: (message: UnansweredMessage) =>
      storeUnanswered([...allUnanswered().filter(({ id }) => id !== message.id), message]),
    /** Call this when the message has arrived, or when its text is back in the message box. */
    forgetUnanswered: (message: string) =>
      storeUnanswered(allUnanswered().filter(({ id }) => id !== message)),
    /** The conversation that was open last; empty if it was a new one, or if there was none. */
    last: () => (storedChoice(lastKey) ?? '').replace(/^new$/, ''),
    keepLast: (conversation: string) => storeChoice(lastKey, conversation || 'new'),
  };
}
