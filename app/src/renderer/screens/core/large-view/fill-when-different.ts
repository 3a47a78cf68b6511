import { repaint, type Child } from '../../host/index.ts';

const filledWith = new WeakMap<Element, string>();

/** Builds the content anew only if `facts` have changed, so that a film in it plays on. True if it was built anew. */
export function fillWhenDifferent(element: HTMLElement, facts: unknown, build: () => Child): boolean {
  const signature = JSON.stringify(facts ?? null);
  if (filledWith.get(element) === signature) return false;
  filledWith.set(element, signature);
  repaint(element, build);
  return true;
}
