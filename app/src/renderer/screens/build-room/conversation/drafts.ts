// What the owner has written and not sent, for each conversation, and which conversation was open last. Both belong to
// the account, and stay at a sign-out.
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';

/** A message that has left and has no answer yet. The platform takes it once under its id, also after a restart. */
export interface LeftMessage {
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

  function allLeft(): LeftMessage[] {
    try {
      return JSON.parse(storedChoice(leftKey) ?? '[]');
    } catch {
      return []; // of another version
    }
  }
  const keepLeft = (all: LeftMessage[]) => storeChoice(leftKey, all.length ? JSON.stringify(all) : null);

  return {
    read,
    write,
    /** What wasn't sent goes before what was written since. */
    giveBack(conversation: string, texts: string[]) {
      if (texts.length) write(conversation, [...texts, read(conversation)].filter(Boolean).join('\n\n'));
    },
    /** A new conversation has got its id. */
    move(conversation: string) {
      const text = read('');
      write('', '');
      if (text) write(conversation, text);
      keepLeft(allLeft().map((one) => (one.conversation ? one : { ...one, conversation })));
    },
    leftIn: (conversation: string) => allLeft().filter((one) => one.conversation === conversation),
    leaves: (message: LeftMessage) => keepLeft([...allLeft().filter(({ id }) => id !== message.id), message]),
    /** It has arrived, or its words are a draft again. */
    isSettled: (message: string) => keepLeft(allLeft().filter(({ id }) => id !== message)),
    /** Empty when it was a new one. */
    last: () => (storedChoice(lastKey) ?? '').replace(/^new$/, ''),
    keepLast: (conversation: string) => storeChoice(lastKey, conversation || 'new'),
  };
}
