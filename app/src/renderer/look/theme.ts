// Runs in the head of each page, so that the right theme stands before the first paint.
import { applyTheme, chosenTheme, prefersLight, themeKey } from './theme-marks.ts';

applyTheme();
prefersLight().addEventListener('change', () => {
  if (chosenTheme() === 'system') applyTheme();
});
window.addEventListener('storage', (event) => {
  if (event.key === themeKey) applyTheme();
});
