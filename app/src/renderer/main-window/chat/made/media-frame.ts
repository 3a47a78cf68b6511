// A frame for a picture or clip. The content takes much memory, so a frame is filled only when it comes near the
// visible part, and stops loading when it has left the page, whoever removed it.
import { nearnessObserver } from '../../../shared/when-near.ts';

/** Loads the content of a frame. `gone` is aborted once the frame has left the page. */
type Fill = (frame: HTMLElement, gone: AbortSignal) => Promise<void>;

const tag = 'media-frame';
/** How many frames load at the same time. A clip passes through the page as text of up to 90 million characters. */
const atOnce = { pictures: 4, clips: 1 };

type Lane = keyof typeof atOnce;

const frames = new WeakMap<Element, { lane: Lane; fill(): Promise<void>; leaving: AbortController }>();
/** Frames that wait to be filled, in the order in which they came near the visible part. */
const waiting = new Set<Element>();
const filling = { pictures: new Set<Element>(), clips: new Set<Element>() };
let nearness: IntersectionObserver | undefined;

export function mediaFrame(lane: Lane, fill: Fill): HTMLElement {
  nearness ??= startWatching();
  const frame = document.createElement(tag);
  const leaving = new AbortController();
  frames.set(frame, { lane, fill: () => fill(frame, leaving.signal), leaving });
  nearness.observe(frame);
  return frame;
}

/** Loads the content again when its turn comes. Until then the frame keeps what it shows. */
export function fillAgain(frame: Element) {
  nearness?.observe(frame);
}

/** Replaces the content. If the focus was in the frame, it stays there. */
export function showInFrame(frame: HTMLElement, ...content: HTMLElement[]) {
  const hadFocus = frame.contains(document.activeElement);
  frame.replaceChildren(...content);
  if (!hadFocus) return;
  frame.tabIndex = -1;
  (frame.querySelector<HTMLElement>('button, audio, video') ?? frame).focus({ preventScroll: true });
}

function startWatching() {
  customElements.define(
    tag,
    class extends HTMLElement {
      disconnectedCallback() {
        // waits for a microtask, because a row that was only moved is connected again by then
        queueMicrotask(() => this.isConnected || letGo(this));
      }
    },
  );
  const notice = (changes: IntersectionObserverEntry[]) => {
    for (const { target, isIntersecting } of changes) {
      if (isIntersecting && target.isConnected) waiting.add(target);
      else waiting.delete(target);
    }
    fillNext();
  };
  return nearnessObserver(notice, '600px 0px');
}

function fillNext() {
  for (const frame of waiting) {
    const known = frames.get(frame);
    if (!known || !frame.isConnected || filling[known.lane].size >= atOnce[known.lane]) continue;
    waiting.delete(frame);
    nearness?.unobserve(frame);
    filling[known.lane].add(frame);
    void known.fill().finally(() => endTurn(frame));
  }
}

/** Stops loading a frame that has left the page, so that a slow file doesn't hold up others. */
function letGo(frame: Element) {
  frames.get(frame)?.leaving.abort();
  waiting.delete(frame);
  nearness?.unobserve(frame);
  endTurn(frame);
}

function endTurn(frame: Element) {
  for (const lane of Object.values(filling)) lane.delete(frame);
  fillNext();
}
