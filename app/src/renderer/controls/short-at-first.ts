// Shortens a long text that asks the owner for a decision, with a button that shows all of it.
import './short-at-first.css';
import { cut } from '../../shared/cut.ts';
import { el } from '../shared/element.ts';
import { textDirection } from '../shared/text-direction.ts';
import { localize } from '../words/bound-texts.ts';
import { t } from '../words/lookup.ts';

const mostLines = 6;

/** Shows a text. If it is long, only a few lines with at most `most` characters are shown at first. */
export function shortAtFirst(text: string, most: number, className = ''): HTMLElement {
  const block = el('div', `long-text ${className}`.trim());
  const words = block.appendChild(el('p', '', text));
  words.dir = textDirection(text) || 'auto';
  const beginning = cut(text, most).split('\n', mostLines).join('\n').trimEnd();
  if (beginning === text.trimEnd()) return block;

  const control = block.appendChild(el('button', 'ghost tiny-btn'));
  function show(all: boolean) {
    words.textContent = all ? text : `${beginning} …`;
    control.ariaExpanded = String(all);
    localize(control, () => t(all ? 'show_less' : 'show_all'));
  }
  control.onclick = (event) => {
    event.stopPropagation(); // the row around the text may react to clicks
    show(control.ariaExpanded !== 'true');
  };
  show(false);
  return block;
}
