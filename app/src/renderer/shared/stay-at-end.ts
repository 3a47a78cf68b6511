// Keeps a scrolling box at its end while its content grows. The box is watched all the time, not only when a row is
// added: text grows, pictures load, and the lines around the box change their height later.

export interface StayAtEnd {
  /** Whether the view follows the end. Following stops when the owner scrolls up to read. */
  following(): boolean;
  /** Scrolls to the end, if the view follows it. Use `force` only for something that the owner did or must see. */
  pinToEnd(force?: boolean): void;
  /** Stops following the end, for a jump to an earlier place. */
  letGo(): void;
  /** Adds a listener that is called after every scroll and every change of size. */
  onMoved(listener: () => void): void;
}

const nearEnd = 40;
const gestureMs = 400;

/** Keeps `scroller` at the end of its content. `isHeld` returns true while nothing may move. */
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
    // while the owner reads, the browser keeps the visible text in place when things above it change
    scroller.style.overflowAnchor = next ? 'none' : 'auto';
  }

  /** Decides whether the owner has scrolled. Only the direction of the movement tells scrolling from growing text. */
  function noticeScroll() {
    const position = scroller.scrollTop;
    const fromEnd = scroller.scrollHeight - position - scroller.clientHeight;
    // right after a gesture even two pixels count as scrolling, because a reply that grows with every frame would
    // otherwise scroll back down at once
    const slack = performance.now() - lastGesture < gestureMs ? 2 : nearEnd;
    // a change of width wraps the text again, which moves the scroll position without the owner
    const wrappedAnew = scroller.clientWidth !== lastWidth;
    lastWidth = scroller.clientWidth;
    if (position < lastPosition && fromEnd >= slack && !wrappedAnew) follow(false);
    else if (fromEnd < (position > lastPosition ? nearEnd : 2)) follow(true);
    lastPosition = position;
  }

  function pinToEnd(force = false) {
    if (force) follow(true);
    // only after a gesture of the owner: otherwise the position has changed because the content grew or shrank
    else if (following && performance.now() - lastGesture < gestureMs) noticeScroll();
    if (!following || (!force && isHeld())) return;
    scroller.scrollTop = scroller.scrollHeight;
    lastPosition = scroller.scrollTop;
    lastWidth = scroller.clientWidth;
  }

  /** Corrects the scroll position when a line appears above the box, which would push the text down. */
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
