// Following the end of a scroller is a state, not a call: text grows, pictures load and the lines around it take
// height long after a row was added.

export interface StayAtEnd {
  /** Whether the view follows the end. It stops when the owner scrolls up to read. */
  following(): boolean;
  /** Unforced it leaves a reader where they are. Force it only for what the owner did or must see. */
  pinToEnd(force?: boolean): void;
  /** For a jump to something further up. */
  letGo(): void;
  /** After every scroll and every change of size. */
  onMoved(listener: () => void): void;
}

const nearEnd = 40;
const gestureMs = 400;

/** `isHeld`: nothing may move at the moment. */
export function stayAtEnd(
  scroller: HTMLElement,
  content: HTMLElement,
  isHeld: () => boolean = () => false,
): StayAtEnd {
  const listeners: (() => void)[] = [];
  let following = true;
  let lastPosition = 0;
  let lastWidth = 0;
  let lastGesture = -Infinity;
  let lastEdge: number | undefined;

  function follow(next: boolean) {
    following = next;
    // for a reader, the browser holds the visible text still while things change above it
    scroller.style.overflowAnchor = next ? 'none' : 'auto';
  }

  /** Only the direction tells a reader from growing text: by the time a scroll is told, the end may have moved on. */
  function noticeScroll() {
    const position = scroller.scrollTop;
    const fromEnd = scroller.scrollHeight - position - scroller.clientHeight;
    // the first pixels of a gesture count, or a reply that grows on every frame would never let go
    const slack = performance.now() - lastGesture < gestureMs ? 2 : nearEnd;
    // when panes come and go, text that was wider for a moment has pulled the position up
    const wrappedAnew = scroller.clientWidth !== lastWidth;
    lastWidth = scroller.clientWidth;
    if (position < lastPosition && fromEnd >= slack && !wrappedAnew) follow(false);
    else if (fromEnd < (position > lastPosition ? nearEnd : 2)) follow(true);
    lastPosition = position;
  }

  function pinToEnd(force = false) {
    if (force) follow(true);
    // else what was higher for a moment has pulled the position up, such as rows that are measured as they come into sight
    else if (following && performance.now() - lastGesture < gestureMs) noticeScroll();
    if (!following || (!force && isHeld())) return;
    scroller.scrollTop = scroller.scrollHeight;
    lastPosition = scroller.scrollTop;
    lastWidth = scroller.clientWidth;
  }

  /** A line that appears above the scroller would push the text down with it. */
  function keepTextStill() {
    const { top, height } = scroller.getBoundingClientRect();
    if (!following && height && lastEdge !== undefined && top !== lastEdge) {
      scroller.scrollTop += top - lastEdge;
      lastPosition = scroller.scrollTop;
    }
    lastEdge = height ? top : undefined;
  }

  const tellMoved = () => listeners.forEach((listener) => listener());
  const sizes = new ResizeObserver(() => {
    keepTextStill();
    pinToEnd();
    tellMoved();
  });
  sizes.observe(scroller);
  sizes.observe(content);
  scroller.addEventListener('scroll', () => {
    noticeScroll();
    tellMoved();
  });
  for (const gesture of ['wheel', 'keydown', 'pointerdown', 'touchmove']) {
    scroller.addEventListener(gesture, () => (lastGesture = performance.now()), { passive: true });
  }
  follow(true);

  return {
    following: () => following,
    pinToEnd,
    letGo: () => follow(false),
    onMoved: (listener) => void listeners.push(listener),
  };
}
