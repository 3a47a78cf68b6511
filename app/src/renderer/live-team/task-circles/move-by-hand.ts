import { TW } from '../team-view/wall-state.ts';
import { circlesChanged, type Circle } from './circles.ts';
import { offsetOf } from './places.ts';

const STARTS_AT = 6;
const LATE_CLICK_MS = 350;

/** Lets the owner drag a circle. The returned function says whether a click only ended a drag. */
export function moveByHand(handle: HTMLElement, circle: Circle, scale: () => number): () => boolean {
  let movedAt = 0;
  handle.onpointerdown = (event) => {
    if (event.button) return;
    event.stopPropagation(); // else the whole view would move too
    const { clientX: startX, clientY: startY, pointerId } = event;
    const { dx, dy } = offsetOf(circle);
    let isMoving = false;
    function move({ clientX, clientY }: PointerEvent) {
      const [x, y] = [clientX - startX, clientY - startY];
      isMoving ||= Math.hypot(x, y) >= STARTS_AT;
      if (!isMoving) return;
      Object.assign(circle, { dx: dx + x / scale(), dy: dy + y / scale(), chosenIn: TW.shape });
      circlesChanged.tell();
    }
    function end() {
      handle.removeEventListener('pointermove', move);
      if (isMoving) movedAt = Date.now();
    }
    handle.setPointerCapture(pointerId);
    handle.addEventListener('pointermove', move);
    handle.addEventListener('lostpointercapture', end, { once: true });
  };
  return () => Date.now() - movedAt < LATE_CLICK_MS;
}
