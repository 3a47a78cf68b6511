import { panelSection } from '../../../controls/panel-parts.ts';
import { el } from '../../../shared/element.ts';
import { t, type WordKey } from '../../../words/lookup.ts';

/** A section of the diagnostics, with its buttons beside the heading. */
export function sectionWith(title: WordKey, hint: WordKey, ...buttons: HTMLElement[]): HTMLElement {
  const section = panelSection(
    () => t(title),
    () => t(hint),
  );
  section.appendChild(el('div', 'panel-row-actions')).append(...buttons);
  return section;
}
