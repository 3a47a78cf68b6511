// Arranging the team by hand: dragging a card, moving it with the arrow keys, and panning and zooming the plane.
import { TW, wall, wallPlane, wallSaveFree } from './wall-state.ts';
import { paintWallCard } from './cards.ts';
import { scrollAtEdges } from './scroll-at-edges.ts';
import { redrawLinks, wallMakeFree, wallMoveTo, wallNudge, zoomPlaneAt } from './team-view.ts';

interface Acts {
  /** Called when the owner has moved or zoomed the view. */
  moved(): void;
  open(id: string, how: { keyboard?: boolean; answer?: boolean; event: Event }): void;
}

const STARTS_AT = 6;
const STEP = 24;

const arrows: Record<string, [number, number]> = {
  ArrowLeft: [-STEP, 0],
  ArrowRight: [STEP, 0],
  ArrowUp: [0, -STEP],
  ArrowDown: [0, STEP],
};

export function bindWall(acts: Acts) {
  const { main } = wall();
  const cardAt = (event: Event) => (event.target as Element).closest<HTMLElement>('.wc');

  main.addEventListener('pointerdown', (event) => pressed(event, acts.moved));
  main.addEventListener(
    'wheel',
    (event) => {
      if (!event.ctrlKey && !event.metaKey) return;
      event.preventDefault(); // else the app would change its text size
      if (!wallPlane() || !TW.plane) return;
      zoomPlaneAt(Math.exp(-event.deltaY * 0.0016), event.clientX, event.clientY);
      acts.moved();
    },
    { passive: false },
  );
  main.addEventListener('click', (event) => {
    const id = cardAt(event)?.dataset.id;
    // the click at the end of a drag doesn't count
    if (!id || Date.now() - TW.justDragged < 350) return;
    acts.open(id, { answer: (event.target as Element).closest('.ans') !== null, event });
  });
  main.addEventListener('keydown', (event) => {
    const card = event.target as HTMLElement;
    const id = card.matches('.wc') && card.dataset.id;
    if (!id || event.ctrlKey || event.metaKey || event.altKey) return;
    const arrow = wallPlane() && arrows[event.key];
    if (event.key === 'Enter' || event.key === ' ') acts.open(id, { keyboard: true, event });
    else if (arrow) {
      wallNudge(id, ...arrow);
      acts.moved();
    } else return;
    event.preventDefault();
    event.stopPropagation();
  });
}

function pressed(event: PointerEvent, moved: () => void) {
  const { main } = wall();
  const target = event.target as Element;
  if (event.button || TW.listed || target.closest('button, a, input, textarea, .w-owner')) return;
  const id = target.closest<HTMLElement>('.wc')?.dataset.id;
  if (!id && !wallPlane()) return;
  const { pointerId, clientX: startX, clientY: startY } = event;
  const [startLeft, startTop] = [main.scrollLeft, main.scrollTop];
  /** Where the card was grabbed: the distance from its corner, at full size. */
  let grip: { x: number; y: number } | undefined;
  let isMoving = false;

  function begin() {
    isMoving = true;
    if (!id) return void main.classList.add('panning');
    wallMakeFree();
    const from = TW.free.get(id);
    if (!from) return end();
    const at = onPlane(startX, startY);
    grip = { x: at.x - from.x, y: at.y - from.y };
    TW.dragId = id;
    paintWallCard(id);
  }

  function move(next: PointerEvent) {
    if (next.pointerId !== pointerId) return;
    const [dx, dy] = [next.clientX - startX, next.clientY - startY];
    if (!isMoving && Math.hypot(dx, dy) < STARTS_AT) return;
    next.preventDefault();
    if (!isMoving) begin();
    if (!id) return main.scrollTo({ left: startLeft - dx, top: startTop - dy, behavior: 'instant' });
    if (!grip) return;
    scrollAtEdges(next);
    const at = onPlane(next.clientX, next.clientY);
    wallMoveTo(id, at.x - grip.x, at.y - grip.y);
  }

  function end(last?: PointerEvent) {
    if (last && last.pointerId !== pointerId) return;
    for (const name of ['pointerup', 'pointercancel'] as const) removeEventListener(name, end);
    removeEventListener('pointermove', move);
    main.classList.remove('panning');
    if (!isMoving) return;
    TW.justDragged = Date.now();
    moved();
    if (!TW.dragId) return;
    const dragged = TW.dragId;
    TW.dragId = '';
    paintWallCard(dragged);
    redrawLinks();
    wallSaveFree();
  }

  addEventListener('pointermove', move);
  for (const name of ['pointerup', 'pointercancel'] as const) addEventListener(name, end);
}

function onPlane(x: number, y: number) {
  const { left, top } = TW.plane!.getBoundingClientRect();
  return { x: (x - left) / TW.s, y: (y - top) / TW.s };
}
