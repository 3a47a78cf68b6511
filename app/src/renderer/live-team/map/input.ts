// Input on the map: panning, zooming, pressing cards, and moving from card to card with the keyboard.
import { $ } from '../../shared/element.ts';
import { userMoved } from '../chrome/zoom.ts';
import { layoutNow } from '../live-model/board.ts';
import { S, type NodeKey } from '../live-model/store.ts';
import { RM } from '../page/environment.ts';
import { RTL } from '../words/language.ts';
import { NODES, TREE, V } from './map-state.ts';
import { ensureVisible, fitView, fling, scaled, setLook, stopMotion, zoomScroll } from './view.ts';

interface Press {
  id: number;
  x: number;
  y: number;
  tx: number;
  ty: number;
  moved: boolean;
  card?: Element;
  isAnswer: boolean;
  /** The last pointer position, for the speed of a fling. */
  last: { x: number; y: number; t: number };
  vx: number;
  vy: number;
}

interface Pinch {
  distance: number;
  s: number;
  tx: number;
  ty: number;
  x: number;
  y: number;
}

export interface Opened {
  keyboard?: boolean;
  answer?: boolean;
}

type Open = (agentId: string, how: Opened) => void;

const keyOf = (target: Element | null) => target?.closest<HTMLElement>('.node')?.dataset.key;

function activateNode(key: NodeKey, how: Opened, open: Open) {
  const node = NODES.get(key);
  if (!node || node.leaving) return;
  if (node.kind === 'owner') fitView(true);
  else if (node.kind === 'agent') open(node.id, how);
  else if (node.kind !== 'eph') toggleFold(node.kind === 'fold', how.keyboard);
}

function toggleFold(isOpen: boolean, keyboard = false) {
  S.foldOpen = isOpen;
  layoutNow();
  setTimeout(() => {
    const other = isOpen ? 'foldx' : 'fold';
    ensureVisible(other);
    if (keyboard) NODES.get(other)?.refs.card?.focus({ preventScroll: true });
  }, 30);
}

export function bindInput(open: Open) {
  const vp = $('vp');
  bindPointers(vp, open);
  bindWheel(vp);
  bindTouches(vp);
  vp.addEventListener('click', ({ target }) => {
    const key = keyOf(target as Element);
    // in canvas mode `release` activates the card, because only `release` can tell a press from a drag
    if (key && V.mode === 'scroll') activateNode(key, { answer: isAnswer(target) }, open);
  });
  vp.addEventListener('keydown', (event) => {
    const key = keyOf(event.target as Element);
    if (!key || event.ctrlKey || event.metaKey || event.altKey) return;
    if (event.key === 'Enter' || event.key === ' ') activateNode(key, { keyboard: true }, open);
    else if (!walk(key, event.key)) return;
    event.preventDefault();
    event.stopPropagation();
  });
}

const isAnswer = (target: EventTarget | null) => (target as Element).closest('.ans') !== null;

const focusable = (key: NodeKey | undefined) => {
  const node = NODES.get(key ?? '');
  return Boolean(node && !node.leaving && node.refs.card?.tabIndex === 0);
};

function walk(from: NodeKey, pressed: string): boolean {
  const { flat, parent, firstKid } = TREE;
  const at = flat.indexOf(from);
  const [toKid, toParent] = RTL ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft'];
  const ways: Record<string, () => NodeKey | undefined> = {
    ArrowDown: () => flat.slice(at + 1).find(focusable),
    ArrowUp: () => flat.slice(0, at).findLast(focusable),
    [toKid]: () => firstKid.get(from),
    [toParent]: () => parent.get(from),
  };
  const way = ways[pressed];
  if (!way) return false;
  const to = way();
  if (to && focusable(to)) {
    NODES.get(to)!.refs.card!.focus({ preventScroll: true });
    ensureVisible(to);
  }
  return true;
}

function bindPointers(vp: HTMLElement, open: Open) {
  const pointers = new Map<number, { x: number; y: number }>();
  let pan: Press | undefined;
  let pinch: Pinch | undefined;

  const onStage = ({ x, y }: { x: number; y: number }) => {
    const { left, top } = $('stage').getBoundingClientRect();
    return { x: x - left, y: y - top };
  };
  function between() {
    const [a, b] = [...pointers.values()] as [{ x: number; y: number }, { x: number; y: number }];
    const middle = onStage({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 });
    return { ...middle, distance: Math.hypot(a.x - b.x, a.y - b.y) || 1 };
  }

  vp.addEventListener('pointerdown', (event) => {
    if (V.mode === 'scroll' || event.button) return;
    const { pointerId: id, clientX: x, clientY: y, target } = event;
    pointers.set(id, { x, y });
    stopMotion();
    if (pointers.size === 2) {
      pinch = { ...between(), s: V.s, tx: V.tx, ty: V.ty };
      if (pan) pan.moved = true;
      return;
    }
    pan = {
      ...{ id, x, y, tx: V.tx, ty: V.ty, moved: false, vx: 0, vy: 0, last: { x, y, t: performance.now() } },
      card: (target as Element).closest('.node') ?? undefined,
      isAnswer: isAnswer(target),
    };
  });

  addEventListener('pointermove', ({ pointerId, clientX: x, clientY: y }) => {
    if (!pointers.has(pointerId)) return;
    pointers.set(pointerId, { x, y });
    if (pinch && pointers.size === 2) {
      const now = between();
      userMoved();
      return setLook(scaled((pinch.s * now.distance) / pinch.distance, pinch, now, pinch));
    }
    if (pan?.id === pointerId) drag(pan, x, y);
  });

  function drag(press: Press, x: number, y: number) {
    if (!press.moved) {
      if (Math.hypot(x - press.x, y - press.y) <= 6) return;
      press.moved = true;
      vp.classList.add('drag');
      if (vp.isConnected) vp.setPointerCapture(press.id);
    }
    const now = performance.now();
    const passed = Math.max(1, now - press.last.t);
    press.vx = 0.6 * press.vx + 0.4 * ((x - press.last.x) / passed);
    press.vy = 0.6 * press.vy + 0.4 * ((y - press.last.y) / passed);
    press.last = { x, y, t: now };
    userMoved();
    setLook({ s: V.s, tx: press.tx + x - press.x, ty: press.ty + y - press.y });
  }

  function release(event: PointerEvent) {
    if (!pointers.delete(event.pointerId)) return;
    if (pointers.size < 2) pinch = undefined;
    if (pan?.id !== event.pointerId) return void (pointers.size || (pan = undefined));
    const { moved, card, last, vx, vy, isAnswer: answer } = pan;
    pan = undefined;
    vp.classList.remove('drag');
    if (event.type === 'pointercancel') return;
    const key = keyOf(card ?? null);
    if (!moved) return void (key && activateNode(key, { answer }, open));
    if (!RM.on && performance.now() - last.t < 80 && Math.hypot(vx, vy) > 0.25) fling(vx, vy);
  }
  addEventListener('pointerup', release);
  addEventListener('pointercancel', release);
}

function bindWheel(vp: HTMLElement) {
  vp.addEventListener(
    'wheel',
    (event) => {
      const { ctrlKey, clientX, clientY, deltaMode } = event;
      const stage = $('stage').getBoundingClientRect();
      if (V.mode === 'scroll') {
        if (!ctrlKey) return;
        event.preventDefault();
        const { top } = vp.getBoundingClientRect();
        return zoomScroll(V.s * Math.exp(-event.deltaY * 0.01), clientX - stage.left, clientY - top);
      }
      event.preventDefault();
      stopMotion();
      userMoved();
      const unit = [1, 16, vp.clientHeight][deltaMode] ?? 1;
      const [dx, dy] = [event.deltaX * unit, event.deltaY * unit];
      // two fingers on a touchpad move the map, a mouse wheel zooms
      const isTouchpad = Math.abs(dx) > 0.5 || (!deltaMode && Math.abs(dy) < 40);
      if (!ctrlKey && isTouchpad) return setLook({ s: V.s, tx: V.tx - dx, ty: V.ty - dy });
      const scale = V.s * Math.exp(-dy * (ctrlKey ? 0.012 : 0.0016));
      setLook(scaled(scale, { x: clientX - stage.left, y: clientY - stage.top }));
    },
    { passive: false },
  );
}

function bindTouches(vp: HTMLElement) {
  let began: { distance: number; s: number } | undefined;
  const measure = ({ touches }: TouchEvent) => {
    const [a, b] = [touches[0]!, touches[1]!];
    const { left, top } = vp.getBoundingClientRect();
    const distance = Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY) || 1;
    return { distance, x: (a.clientX + b.clientX) / 2 - left, y: (a.clientY + b.clientY) / 2 - top };
  };
  vp.addEventListener(
    'touchstart',
    (event) => {
      if (V.mode === 'scroll' && event.touches.length === 2)
        began = { distance: measure(event).distance, s: V.s };
    },
    { passive: true },
  );
  vp.addEventListener(
    'touchmove',
    (event) => {
      if (!began || event.touches.length !== 2) return;
      event.preventDefault();
      const { distance, x, y } = measure(event);
      zoomScroll((began.s * distance) / began.distance, x, y);
    },
    { passive: false },
  );
  vp.addEventListener('touchend', ({ touches }) => {
    if (touches.length < 2) began = undefined;
  });
}
