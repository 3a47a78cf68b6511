// Shows where the circle of the next task will be: a dashed circle with a line to its agent's card.
import { h } from '../../shared/h.ts';
import { shape } from '../../shared/svg-shape.ts';
import { ico } from '../page/icons.ts';
import { wallScale } from '../team-view/wall-state.ts';
import { lineTo, RADIUS } from './free-place.ts';
import { boxIn, cardOf, layer, lines, middleOf, sizeNow, type Offset } from './places.ts';

interface Aim {
  agentId: string;
  /** The chosen place; while it is undefined, the circle is at the pointer. */
  offset?: Offset;
  pointer?: { x: number; y: number };
}

let aim: Aim | undefined;

const ghost = h('.orb-ghost', { hidden: true }, ico('plus'));
const rubber = shape('path', { class: 'wl live' });

export function buildAim() {
  lines.append(rubber);
  layer.append(ghost);
}

export function aimAt(next: Aim | undefined) {
  aim = next;
  paintAim();
}

export function paintAim() {
  const card = aim && cardOf(aim.agentId);
  ghost.hidden = !card;
  if (!aim || !card) return rubber.setAttribute('d', '');
  const origin = layer.getBoundingClientRect();
  const box = boxIn(card, origin);
  const middle = middleOf(box);
  const [scale, size] = [wallScale(), sizeNow()];
  const { offset = { dx: 0, dy: 0 }, pointer } = aim;
  const place = pointer
    ? { x: pointer.x - origin.left, y: pointer.y - origin.top }
    : { x: middle.x + offset.dx * scale, y: middle.y + offset.dy * scale };
  ghost.style.transform = `translate(${place.x}px, ${place.y}px) scale(${size})`;
  rubber.setAttribute('d', lineTo(box, place, RADIUS * size));
}
