// Keeps older messages on the page only while they are near the visible part or the owner is using them. The newest
// messages always stay.
import type { ChatMessage } from '../../../../shared/records/chat.ts';
import type { messageList } from './message-list.ts';
import type { MessageRow } from './message-row.ts';
import { idOf } from './patch-rule.ts';
import type { Stretch } from './stretch.ts';

/** In heights of the view: messages closer than `near` are drawn, those further away than `far` removed. */
const near = 4;
const far = 8;

/** Removes far rows and draws those that come near. `changed` is called when rows were added or removed. */
export function farAway(scroller: HTMLElement, list: ReturnType<typeof messageList>, changed: () => void) {
  const isAway = (stretch: Stretch) => !stretch.rows().length;

  function settle() {
    if (!list.older().length) return;
    const { top, bottom, height } = scroller.getBoundingClientRect();
    if (!height) return; // the transcript is hidden, so nothing has a position
    const distanceOf = (stretch: Stretch) => {
      const elements = stretch.elements();
      const above = top - elements.at(-1)!.getBoundingClientRect().bottom;
      return Math.max(above, elements[0]!.getBoundingClientRect().top - bottom) / height;
    };
    const coming: Stretch[] = [];
    const going: Stretch[] = [];
    for (const stretch of list.older()) {
      const distance = distanceOf(stretch);
      if (isAway(stretch)) distance < near && coming.push(stretch);
      else if (distance > far && !isHeld(stretch)) going.push(stretch);
    }
    change(coming, going);
  }

  function change(coming: Stretch[], going: Stretch[] = []) {
    if (!coming.length && !going.length) return;
    for (const stretch of going) stretch.measure();
    const ends = going.map((stretch) => stretch.leave());
    for (const stretch of coming) stretch.draw();
    changed();
    for (const end of ends) end();
  }

  function bringBack(id: string): MessageRow | undefined {
    const isIt = (message: ChatMessage) => idOf(message) === id;
    change(list.older().filter((stretch) => isAway(stretch) && stretch.messages.some(isIt)));
    return list.rows().find(({ message }) => isIt(message));
  }

  scroller.addEventListener('scroll', settle);
  // when the transcript is shown again or resized, other messages may be visible
  new ResizeObserver(() => requestAnimationFrame(settle)).observe(scroller);
  // draw all selected messages before they are copied, including those removed from the page
  document.addEventListener(
    'copy',
    () => change(list.older().filter((stretch) => isAway(stretch) && isSelected(stretch))),
    true,
  );

  return { settle, bringBack };
}

/** Whether the owner is using these messages: with the focus, a selection, or a sound or film that was started. */
function isHeld(stretch: Stretch) {
  const isBegun = ({ paused, currentTime, ended }: HTMLMediaElement) =>
    !paused || (currentTime > 0 && !ended);
  return (
    isSelected(stretch) ||
    Boolean(document.activeElement && rangeOf(stretch).comparePoint(document.activeElement, 0) === 0) ||
    stretch
      .elements()
      .some((row) => [...row.querySelectorAll<HTMLMediaElement>('audio, video')].some(isBegun))
  );
}

/** Whether the selection touches these messages. A caret counts, because Shift and a click select from it. */
function isSelected(stretch: Stretch) {
  const selection = getSelection();
  if (!selection?.rangeCount) return false;
  const [own, selected] = [rangeOf(stretch), selection.getRangeAt(0)];
  const beginsBefore = own.compareBoundaryPoints(Range.END_TO_START, selected) < 0;
  return beginsBefore && own.compareBoundaryPoints(Range.START_TO_END, selected) > 0;
}

function rangeOf(stretch: Stretch) {
  const [first, last] = stretch.ends();
  const range = document.createRange();
  range.setStartBefore(first);
  range.setEndAfter(last);
  return range;
}
