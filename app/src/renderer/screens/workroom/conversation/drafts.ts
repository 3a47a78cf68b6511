// What the owner has written and not sent, for each conversation, and which conversation was open last. Both belong to
// the account, and stay at a sign-out.
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';

export function drafts(account: string) {
  const keyOf = (conversation: string) => `qve.workroom.draft.v1:${account}:${conversation || 'new'}`;
  const lastKey = `ck:workroom:conv:${account}`;

  const read = (conversation: string) => storedChoice(keyOf(conversation)) ?? '';
  const write = (conversation: string, text: string) =>
    storeChoice(keyOf(conversation), text.trim() ? text : null);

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
    },
    /** Empty when it was a new one. */
    last: () => (storedChoice(lastKey) ?? '').replace(/^new$/, ''),
    keepLast: (conversation: string) => storeChoice(lastKey, conversation || 'new'),
  };
}
