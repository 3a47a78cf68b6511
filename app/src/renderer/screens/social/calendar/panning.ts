// Changes the calendar's dates when the owner drags the calendar, turns the wheel, or drags a post to the edge.
import { panSteps } from '../rules/calendar-pan.ts';
import type { Grid } from './grid.ts';
import type { CalendarViewName } from './window.ts';

const EDGE = 56;
const EDGE_OF_MONTH = 48;
const EDGE_MS = { month: 900, others: 450 };
const USUAL_STEP = 120;
const WHEEL_PAUSE_MS = 300;
/** How many pixels a post at the edge scrolls the calendar at a time. If it can't scroll on, the dates change. */
const SCROLL = 24;

interface Ways {
  view(): CalendarViewName;
  isCarrying(): boolean;
  shiftBy(steps: number): void;
  later(ms: number, run: () => void): () => void;
}

const isRtl = (box: HTMLElement) => box.matches(':dir(rtl)');

/** Whether the box can still scroll to the right (1) or left (-1). From right to left, `scrollLeft` is negative. */
function canScroll(box: HTMLElement, side: 1 | -1) {
  const room = box.scrollWidth - box.clientWidth;
  const at = isRtl(box) ? box.scrollLeft + room : box.scrollLeft;
  return side > 0 ? at < room - 1 : at > 1;
}

export function makePannable(
  box: HTMLElement,
  grid: Grid['node'],
  { view, isCarrying, shiftBy, later }: Ways,
) {
  let pan: { x: number; y: number; rest: number; size: number } | undefined;
  let wheel: { rest: number; stopEnd(): void } | undefined;
  let steppedAt = 0;
  /** The edge at which the pointer holds a post, and when the pointer was last there. */
  let edge = { side: 0, at: 0 };
  const direction = () => ({ rtl: isRtl(box), vertical: view() === 'month' });

  box.addEventListener('pointerdown', (event) => {
    const { pointerType, button, target, clientX: x, clientY: y, pointerId } = event;
    const isTaken = (target as Element).closest('button, a, input, select, textarea, [draggable=true]');
    if (view() === 'day' || pointerType !== 'mouse' || button !== 0 || isTaken) return;
    const isMonth = view() === 'month';
    const unit = grid().querySelector<HTMLElement>(isMonth ? '.gantt-cell' : '.gantt-column');
    const size = isMonth ? (unit?.offsetHeight ?? USUAL_STEP) * 2 : (unit?.offsetWidth ?? USUAL_STEP);
    pan = { x, y, rest: 0, size };
    box.setPointerCapture(pointerId);
    box.classList.add('panning');
  });
  box.addEventListener('pointermove', ({ clientX: x, clientY: y }) => {
    if (!pan) return;
    const moved = view() === 'month' ? y - pan.y : x - pan.x;
    const { steps, rest } = panSteps(pan.rest, moved, pan.size, direction());
    Object.assign(pan, { x, y, rest });
    if (steps) shiftBy(steps);
  });
  const endPan = () => {
    pan = undefined;
    box.classList.remove('panning');
  };
  box.addEventListener('pointerup', endPan);
  box.addEventListener('pointercancel', endPan);

  box.addEventListener(
    'wheel',
    ({ deltaX, deltaY, shiftKey }) => {
      const isSideways = shiftKey || Math.abs(deltaX) > Math.abs(deltaY);
      if (view() !== 'week' || !isSideways) return;
      // with Shift, the browser may already report the wheel as sideways
      const delta = shiftKey ? deltaY || deltaX : deltaX;
      const { steps, rest } = panSteps(wheel?.rest ?? 0, -delta, USUAL_STEP, { rtl: isRtl(box) });
      wheel?.stopEnd();
      wheel = { rest, stopEnd: later(WHEEL_PAUSE_MS, () => void (wheel = undefined)) };
      if (steps) shiftBy(steps);
    },
    { passive: true },
  );

  box.addEventListener('dragover', ({ clientX, clientY }) => {
    if (!isCarrying()) return;
    const { left, right, top, bottom } = box.getBoundingClientRect();
    const isMonth = view() === 'month';
    const side = isMonth
      ? Number(clientY > bottom - EDGE_OF_MONTH) - Number(clientY < top + EDGE_OF_MONTH)
      : Number(clientX > right - EDGE) - Number(clientX < left + EDGE);
    const now = performance.now();
    // the wait begins when the pointer reaches the edge, so that merely crossing the edge doesn't change the dates
    if (side !== edge.side || now - edge.at > EDGE_MS.month) steppedAt = now;
    edge = { side, at: now };
    if (!side) return;
    if (!isMonth && canScroll(box, side as 1 | -1)) return box.scrollBy(side * SCROLL, 0);
    if (now - steppedAt < (isMonth ? EDGE_MS.month : EDGE_MS.others)) return;
    steppedAt = now;
    shiftBy(!isMonth && isRtl(box) ? -side : side);
  });
}
