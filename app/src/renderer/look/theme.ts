// Runs in the head of each page, so that the theme is set before the first paint.
import { themeKey } from '../../shared/own-origin.ts';
import { applyTheme, chosenTheme, prefersLight } from './theme-marks.ts';

applyTheme();
// the first one takes 12 ms, and the page's own script is still loading now
new Intl.DateTimeFormat();
prefersLight().addEventListener('change', () => {
  if (chosenTheme() === 'system') applyTheme();
});
window.addEventListener('storage', (event) => {
  if (event.key === themeKey) applyTheme();
});
