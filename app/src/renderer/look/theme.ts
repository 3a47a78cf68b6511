// Runs in the head of each page, so that the theme is set before the first paint.
import { themeKey } from '../../shared/own-origin.ts';
import { applyTheme, chosenTheme, prefersLight } from './theme-marks.ts';

applyTheme();
prefersLight().addEventListener('change', () => {
  if (chosenTheme() === 'system') applyTheme();
});
window.addEventListener('storage', (event) => {
  if (event.key === themeKey) applyTheme();
});
