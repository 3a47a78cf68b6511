// The place of a picture or a clip that costs memory: it is filled only when it comes near what the owner sees, and
// knows when it has left the page, whoever removed the row or the view around it.

/** `gone` is aborted once the frame has left the page. */
type Fill = (frame: HTMLElement, gone: AbortSignal) => Promise<void>;

const tag = 'media-frame';
/** A clip passes through the page as a text of up to 90 million characters. */
const atOnce = { pictures: 4, clips: 1 };

type Lane = keyof typeof atOnce;

const frames = new WeakMap<Element, { lane: Lane; fill(): Promise<void>; leaving: AbortController }>();
/** Near and not yet filled, in the order in which they came. */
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

/** Once more, when its turn comes. What it shows stays until then. */
export function fillAgain(frame: Element) {
  nearness?.observe(frame);
}

/** A keyboard that was on a button of the frame stays there. */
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
        // a row that is only moved is back by then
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
  return new IntersectionObserver(notice, { scrollMargin: '600px 0px' });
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

/** A file that stalls holds up nothing once the owner has left it. */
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
