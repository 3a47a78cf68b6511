import { el } from '../../shared/element.ts';
import { t, type WordKey } from '../../words/lookup.ts';

/** What a section of the diagnostics is, then what can be done with it. */
export function sectionHead(title: WordKey, hint: WordKey, ...buttons: HTMLElement[]): HTMLElement {
  const words = el('div');
  words.append(
    el('h2', '', () => t(title)),
    el('p', 'muted', () => t(hint)),
  );
  const head = el('header');
  head.append(words, ...buttons);
  return head;
}
