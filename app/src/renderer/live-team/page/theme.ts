// The light or dark theme of the live team, shared with all screens of the platform's site.
import { storedChoice } from '../../shared/stored-choices.ts';
import { THEME_KEY } from './environment.ts';

type Theme = 'light' | 'dark';

export const readTheme = (): Theme => (storedChoice(THEME_KEY) === 'dark' ? 'dark' : 'light');

export const shownTheme = (): Theme => (document.documentElement.dataset.theme === 'dark' ? 'dark' : 'light');

/** The colour that the browser gives to its own frame around the page. */
const around = { light: '#F0F2F9', dark: '#05070b' };

export function applyTheme(theme: Theme) {
  const root = document.documentElement;
  root.dataset.theme = theme;
  root.style.colorScheme = theme;
  document.querySelector('meta[name=theme-color]')?.setAttribute('content', around[theme]);
}
