// Makes the window as high as its card. If the card is too high for the screen, its middle scrolls.
import { $ } from '../shared/element.ts';
import { qv2 } from '../shared/qv2.ts';
import { windowBorder } from '../shared/window-border.ts';

/** Measures the card without any limit and asks the main process for that height. */
export function askForHeight() {
  const sheet = $('sheet');
  if (!sheet.checkVisibility()) return;
  const scrolled = [...sheet.querySelectorAll('#sheet-body, .ask-scroll, .ask-menu')].map(
    (block) => [block, block.scrollTop] as const,
  );
  sheet.classList.add('unbounded');
  const height = Math.ceil(sheet.getBoundingClientRect().height) + windowBorder();
  sheet.classList.remove('unbounded');
  for (const [block, top] of scrolled) block.scrollTop = top;
  qv2.approvalResize(height).catch((failure: unknown) => console.error('The window was not fitted', failure));
}

/** Measures again when the menu opens or closes, when all of a text is shown, and when the window's width changes. */
export function keepHeightFitted() {
  window.addEventListener('resize', askForHeight);
  new MutationObserver(askForHeight).observe($('sheet-answers'), {
    subtree: true,
    attributeFilter: ['aria-expanded'],
  });
  new MutationObserver(askForHeight).observe($('sheet-body'), { subtree: true, attributeFilter: ['class'] });
}
