// In an empty box, the arrow keys recall the owner's earlier messages of this conversation.
import { stateOfVisit } from '../../ground/place/index.ts';
import { transcript, userTextOf } from '../transcript/index.ts';
import { box, boxDraft, showInBox } from './box.ts';

/** The recalled message; 0 is the newest, -1 none. */
const recalled = stateOfVisit('conversation', () => ({ index: -1 }));

/** Recalls an earlier message when an arrow key is pressed. True if the key was handled. */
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

/** Shows an earlier message in the box. It becomes a draft only when the owner edits it. */
function recall(history: string[], index: number) {
  recalled().index = index;
  showInBox({ ...boxDraft(), text: history[index] ?? '' });
}

/** The owner's messages, newest first. Line ends are written as in the text box, so that the texts can be compared. */
const ownWords = () =>
  transcript()
    .ownMessages()
    .map(({ content }) => userTextOf(content).trim().replace(/\r\n?/g, '\n'))
    .filter(Boolean)
    .reverse();
