import { fill, type Child } from '../../shared/h.ts';

/** Redraws a part. The focus stays on the same control, found by place or name, or else goes to `holder`. */
export function repaint(part: HTMLElement, make: () => Child, holder: HTMLElement = part) {
  const [before, focused] = [controlsIn(part), document.activeElement];
  const hadFocus = part.contains(focused);
  const children = make(); // after the lines above, since `make` may take nodes out of the part
  if (children && children === part.firstChild) return; // this node updates itself
  fill(part, children);
  if (!hadFocus || part.contains(document.activeElement)) return;
  const now = controlsIn(part);
  const same =
    now.length === before.length
      ? now[before.findIndex((control) => control === focused)]
      : now.find((control) => nameOf(control) === nameOf(focused));
  (same || holder).focus({ preventScroll: true });
}

const nameOf = (control: Element | null) => control?.ariaLabel || control?.textContent;

const controlsIn = (part: HTMLElement) => [
  ...part.querySelectorAll<HTMLElement>('button, a, input, select, textarea'),
];
