// In an empty box the arrow keys go through what the owner has said in this conversation.
import { keptFor } from '../../ground/place/index.ts';
import { transcript, userTextOf } from '../transcript/index.ts';
import { box, boxDraft, showInBox } from './box.ts';

/** The entry that the box was given last; 0 is the newest. */
const recalled = keptFor('conversation', () => ({ index: -1 }));

/** True when it took the key. */
export function handleHistoryKey({ key, shiftKey, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
  if ((key !== 'ArrowUp' && key !== 'ArrowDown') || shiftKey || ctrlKey || altKey || metaKey) return false;
  const { value, selectionStart, selectionEnd } = box();
  const history = ownWords();
  const shown = history[recalled().index] === value ? recalled().index : -1;

  if (key === 'ArrowUp') {
    if ((value && shown < 0) || !history.length || value.slice(0, selectionStart).includes('\n'))
      return false;
    recall(history, Math.min(shown + 1, history.length - 1));
    box().setSelectionRange(0, 0);
  } else {
    if (shown < 0 || value.slice(selectionEnd).includes('\n')) return false;
    recall(history, shown - 1);
  }
  return true;
}

/** It opens no list and becomes a draft only when the owner types on. */
function recall(history: string[], index: number) {
  recalled().index = index;
  showInBox({ ...boxDraft(), text: history[index] ?? '' });
}

/** Line ends as the box gives them back. */
const ownWords = () =>
  transcript()
    .ownMessages()
    .map(({ content }) => userTextOf(content).trim().replace(/\r\n?/g, '\n'))
    .filter(Boolean)
    .reverse();
