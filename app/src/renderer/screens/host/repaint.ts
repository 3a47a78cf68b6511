import { fill, type Child } from '../../shared/h.ts';

/** Fills a part anew. The focus stays on the same control, known by its place or else by its name; else `holder` gets it. */
export function repaint(part: HTMLElement, make: () => Child, holder: HTMLElement = part) {
  const [before, focused] = [controlsIn(part), document.activeElement];
  const hadFocus = part.contains(focused);
  const children = make(); // only now: it may take over nodes that stood here
  if (children && children === part.firstChild) return; // a node that is kept up to date itself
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
