// The plus button at the side of a card. The owner drags this button to an empty spot to start a task there.
import { h } from '../../shared/h.ts';
import { leaveLayers } from '../chrome/layers.ts';
import { isOff, S } from '../live-model/store.ts';
import { ico } from '../page/icons.ts';
import { scrollAtEdges } from '../team-view/scroll-at-edges.ts';
import { TW, wall, wallScale } from '../team-view/wall-state.ts';
import { RTL } from '../words/language.ts';
import { t } from '../words/words.ts';
import { aimAt } from './aim.ts';
import { boxIn, cardOf, isFar, isShown, layer } from './places.ts';
import { isPicking, openPicker } from './task-picker.ts';

const STARTS_AT = 6;

const handle = h('button.orb-handle', { type: 'button', tabindex: '-1', hidden: true }, ico('plus'));
let agentId = '';
let isPulling = false;
let hiding: ReturnType<typeof setTimeout> | undefined;

export function buildPull() {
  handle.title = handle.ariaLabel = t('orb_handle');
  layer.append(handle);
  const { main } = wall();
  const cardAt = ({ target }: Event) => (target as Element).closest<HTMLElement>('.wc');
  handle.onpointerdown = pull;
  handle.onpointerenter = () => clearTimeout(hiding);
  handle.onpointerleave = ({ pointerType }) => hideLater(pointerType);
  main.addEventListener('pointerover', (event) => {
    const card = cardAt(event);
    if (card && isShown()) showFor(card.dataset.id!);
  });
  main.addEventListener('pointerout', (event) => {
    const next = event.relatedTarget as Element | null;
    if (cardAt(event) && !next?.closest?.('.wc, .orb-handle')) hideLater(event.pointerType);
  });
  main.addEventListener('focusin', (event) => {
    const card = event.target as HTMLElement;
    if (card.matches('.wc:focus-visible') && isShown()) showFor(card.dataset.id!);
  });
  main.addEventListener(
    'keydown',
    (event) => {
      const card = event.target as HTMLElement;
      if (event.key !== 'Enter' || !event.shiftKey || !card.matches('.wc') || !isShown()) return;
      event.preventDefault();
      event.stopPropagation();
      openPicker(card.dataset.id!);
    },
    { capture: true },
  );
}

function showFor(id: string) {
  clearTimeout(hiding);
  if (isPulling || isPicking() || TW.dragId) return;
  const agent = S.byId.get(id);
  if (!agent || isOff(agent)) return hideHandle();
  agentId = id;
  placeHandle();
}

function hideLater(pointerType: string) {
  clearTimeout(hiding);
  hiding = setTimeout(hideHandle, pointerType === 'mouse' ? 260 : 4000);
}

export function hideHandle() {
  clearTimeout(hiding);
  if (isPulling) return;
  agentId = '';
  handle.hidden = true;
}

export function placeHandle() {
  if (!agentId || isPulling) return;
  const card = cardOf(agentId);
  if (!card || TW.dragId) return hideHandle();
  const { left, right, top, bottom } = boxIn(card);
  const size = isFar() ? 0.6 : 1;
  handle.style.transform = `translate(${RTL ? left : right}px, ${top + (bottom - top) * 0.64}px) scale(${size})`;
  handle.hidden = false;
}

function pull(event: PointerEvent) {
  const id = agentId;
  if (event.button || !cardOf(id)) return;
  event.preventDefault();
  event.stopPropagation();
  const { clientX: startX, clientY: startY, pointerId } = event;
  const { main } = wall();
  let hasMoved = false;
  isPulling = true;
  handle.setPointerCapture(pointerId);

  function move(next: PointerEvent) {
    const { clientX: x, clientY: y } = next;
    if (!hasMoved && Math.hypot(x - startX, y - startY) < STARTS_AT) return;
    if (!hasMoved) {
      hasMoved = true;
      main.classList.add('panning');
      handle.classList.add('pulled');
      leaveLayers('command-box');
    }
    scrollAtEdges(next);
    aimAt({ agentId: id, pointer: { x, y } });
  }
  function end(last: PointerEvent) {
    handle.removeEventListener('pointermove', move);
    handle.removeEventListener('pointerup', end);
    handle.removeEventListener('pointercancel', end);
    main.classList.remove('panning');
    handle.classList.remove('pulled');
    isPulling = false;
    hideHandle();
    if (last.type === 'pointercancel') aimAt(undefined);
    else openPicker(id, hasMoved ? droppedAt(id, last) : undefined);
  }
  handle.addEventListener('pointermove', move);
  handle.addEventListener('pointerup', end);
  handle.addEventListener('pointercancel', end);
}

/** Where the owner dropped the task; undefined if a circle can't stand there, so that the page finds another place. */
function droppedAt(id: string, { clientX: x, clientY: y }: PointerEvent) {
  const card = cardOf(id)?.getBoundingClientRect();
  const area = wall().main.getBoundingClientRect();
  const isIn = (box: DOMRect) => x > box.left && x < box.right && y > box.top && y < box.bottom;
  const under = document.elementsFromPoint(x, y).find((one) => !layer.contains(one));
  if (!card || !isIn(area) || isIn(card) || !under || !wall().main.contains(under)) return undefined;
  const scale = wallScale();
  return { dx: (x - card.left - card.width / 2) / scale, dy: (y - card.top - card.height / 2) / scale };
}
