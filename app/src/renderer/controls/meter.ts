import { el } from '../shared/element.ts';
import { localize } from '../shared/localized-nodes.ts';

export function meter(name: () => string): { element: HTMLElement; show(percent: number): void } {
  const element = localize(el('span', 'meter'), name, 'ariaLabel');
  element.role = 'meter';
  return {
    element,
    show(percent) {
      element.ariaValueNow = String(percent);
      element.style.setProperty('--filled', `${percent}%`);
    },
  };
}
