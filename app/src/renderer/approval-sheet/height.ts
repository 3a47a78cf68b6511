// The window is as high as its card. Where that is too high, the middle of the card gives way and scrolls.
import { $ } from '../shared/element.ts';
import { qv2 } from '../shared/qv2.ts';
import { windowBorder } from '../shared/window-border.ts';

/** Asks for the height that the card would take without any limit. */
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

/** Follows the menu as it opens and closes, a text as all of it is shown, and the window as it takes its width. */
export function keepHeightFitted() {
  window.addEventListener('resize', askForHeight);
  new MutationObserver(askForHeight).observe($('sheet-answers'), {
    subtree: true,
    attributeFilter: ['aria-expanded'],
  });
  new MutationObserver(askForHeight).observe($('sheet-body'), { subtree: true, attributeFilter: ['class'] });
}
