// Runs in the head of each page, so that the theme is set before the first paint.
import { themeKey } from '../../shared/own-origin.ts';
import { applyTheme, chosenTheme, prefersLight } from './theme-marks.ts';

applyTheme();
// a page's first date format takes 12 ms; here it delays nothing, since the page's own script is still loading
if (document.currentScript?.dataset.showsTimes !== undefined) new Intl.DateTimeFormat();
prefersLight().addEventListener('change', () => {
  if (chosenTheme() === 'system') applyTheme();
});
window.addEventListener('storage', (event) => {
  if (event.key === themeKey) applyTheme();
});
