// An edge that resizes an element, by dragging or with the arrow keys. The size is stored. A double click resets it.
import { el } from '../../../shared/element.ts';
import { nameControl } from '../../../shared/localized-nodes.ts';
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';
import { whenIdle } from '../../../shared/when-idle.ts';
import { clampSize, growsBy, type Edge, type Limits } from './grip-sizes.ts';

interface GripOptions {
  /** The element that is resized, and the edge that has the grip. */
  sized: HTMLElement;
  edge: Edge;
  name: () => string;
  storedAs: string;
  /** The smallest and largest size. Called whenever the size is set, as the room for the element may have changed. */
  limits(): Limits;
  /** The size if none is stored. Without `usual`, `apply` gets null and the stylesheet decides. */
  usual?: number;
  step?: number;
  apply(size: number | null): void;
  /** Called when a drag begins and when it ends. */
  onDrag?(dragging: boolean): void;
}

export interface Grip {
  element: HTMLElement;
  /** Gives the element the size that the owner chose, within the current limits. The stored size doesn't change. */
  paint(): void;
}

const all = new Set<() => void>();

/** Gives all elements that the owner can resize their usual size again. */
export function resetGrips() {
  for (const reset of all) reset();
}

/** Sets a size as a CSS property. For the option `apply` of `makeGrip`. */
export function setSize({ style }: HTMLElement, property: string, size: number | null) {
  style.setProperty(property, size === null ? null : `${size}px`);
}

export function makeGrip(options: GripOptions): Grip {
  const { sized, edge, name, storedAs, limits, usual, step = 24, apply, onDrag } = options;
  const vertical = edge === 'bottom';
  const element = el('div', `grip grip-${edge}`);
  Object.assign(element, {
    role: 'separator',
    tabIndex: 0,
    ariaOrientation: vertical ? 'horizontal' : 'vertical',
  });
  nameControl(element, name);

  let wanted = Number(storedChoice(storedAs)) || undefined;
  const measured = () => sized.getBoundingClientRect()[vertical ? 'height' : 'width'];
  const direction = () => growsBy(edge, getComputedStyle(sized).direction === 'rtl');

  function paint() {
    const size = wanted ?? usual;
    const allowed = size === undefined ? null : clampSize(size, limits());
    apply(allowed);
    const tell = (size: number) => (element.ariaValueNow = String(Math.round(size)));
    if (allowed !== null) tell(allowed);
    else whenIdle(() => tell(measured())); // measuring at once would lay out the page while a view is being opened
  }

  function choose(size: number | undefined) {
    wanted = size === undefined ? undefined : clampSize(size, limits());
    paint();
  }

  const store = () => storeChoice(storedAs, wanted === undefined ? null : String(wanted));

  function reset() {
    choose(undefined);
    store();
  }

  element.onpointerdown = (press) => {
    if (press.button !== 0) return;
    press.preventDefault();
    const along = (event: PointerEvent) => (vertical ? event.clientY : event.clientX);
    const [from, sign] = [measured(), direction()];
    element.setPointerCapture(press.pointerId);
    element.classList.add('on');
    onDrag?.(true);
    // doesn't wait for the next frame, because the browser sends at most one move per frame
    element.onpointermove = (move) => choose(from + (along(move) - along(press)) * sign);
    element.onlostpointercapture = () => {
      element.onpointermove = element.onlostpointercapture = null;
      element.classList.remove('on');
      store();
      onDrag?.(false);
    };
  };
  element.onkeydown = (event) => {
    const steps: Record<string, number> = vertical
      ? { ArrowDown: 1, ArrowUp: -1 }
      : { ArrowRight: 1, ArrowLeft: -1 };
    const way = steps[event.key];
    if (!way) return;
    event.preventDefault();
    choose(measured() + way * direction() * step);
    store();
  };
  element.ondblclick = reset;
  all.add(reset);
  return { element, paint };
}
