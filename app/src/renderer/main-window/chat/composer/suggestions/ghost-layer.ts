// An invisible copy of a box's text, drawn behind the box, so that a suggestion appears right after the last letter.
import { el } from '../../../../shared/element.ts';

/** The styles that decide where each letter is drawn. The copy gets the same ones as the box. */
const MIRRORED = [
  ...[
    'font-family',
    'font-size',
    'font-weight',
    'font-style',
    'line-height',
    'letter-spacing',
    'word-spacing',
  ],
  ...['text-align', 'text-indent', 'box-sizing', 'tab-size'],
  ...['top', 'right', 'bottom', 'left'].flatMap((side) => [`padding-${side}`, `border-${side}-width`]),
];

const rightToLeftLetter = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/;
const strongLetter = new RegExp(`${rightToLeftLetter.source}|[A-Za-z\\u00c0-\\u024f\\u0370-\\u04ff]`);

/** Makes the layer for suggestions. Layer and box share a grid cell, so the box grows with a long suggestion. */
export function makeGhostLayer(wrapper: HTMLElement, box: HTMLTextAreaElement, maxHeight: number) {
  let layer: HTMLElement | undefined;
  box.addEventListener('scroll', () => layer?.scrollTo({ top: box.scrollTop }));

  /** Shows a suggestion after the typed text. An empty suggestion removes the layer. */
  function show(suggestion: string) {
    layer?.remove();
    layer = undefined;
    wrapper.classList.toggle('has-ghost', suggestion !== '');
    if (!suggestion) return;

    const style = getComputedStyle(box);
    layer = el('div', 'composer-ghost');
    layer.ariaHidden = 'true';
    layer.dir = box.dir = firstLetterDirection(box.value || suggestion) ?? style.direction;
    for (const name of MIRRORED) layer.style.setProperty(name, style.getPropertyValue(name));
    layer.style.maxBlockSize = `${Math.max(maxHeight, box.offsetHeight)}px`;
    if (box.scrollHeight > box.clientHeight) layer.style.scrollbarGutter = 'stable';
    layer.append(
      el('span', 'ghost-typed', box.value),
      el('wbr'), // allows a line break here: otherwise completing a word could move its typed half to the next line
      el('span', 'ghost-rest', suggestion),
      el('kbd', 'ghost-hint', 'Tab'),
    );
    wrapper.prepend(layer);
    layer.scrollTop = box.scrollTop;
  }

  return { show };
}

function firstLetterDirection(text: string) {
  const [letter] = strongLetter.exec(text) ?? [];
  return letter && (rightToLeftLetter.test(letter) ? 'rtl' : 'ltr');
}
