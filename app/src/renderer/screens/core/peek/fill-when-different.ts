import { repaint, type Child } from '../../host/index.ts';

const filledWith = new WeakMap<Element, string>();

/** Tells whether it built anything: a placed page and a playing film stay when the facts are those of the last time. */
export function fillWhenDifferent(element: HTMLElement, facts: unknown, build: () => Child): boolean {
  const signature = JSON.stringify(facts ?? null);
  if (filledWith.get(element) === signature) return false;
  filledWith.set(element, signature);
  repaint(element, build);
  return true;
}
