import { repaint, type Child } from '../../host/index.ts';

const filledWith = new WeakMap<Element, string>();

/** Builds the content only if `facts` have changed: an open page or a playing film stays. True if it was built. */
export function fillWhenDifferent(element: HTMLElement, facts: unknown, build: () => Child): boolean {
  const signature = JSON.stringify(facts ?? null);
  if (filledWith.get(element) === signature) return false;
  filledWith.set(element, signature);
  repaint(element, build);
  return true;
}
