// Light or dark, as the window is. The colours come from the window's tokens by themselves, so a screen rarely asks.
import { useSyncExternalStore } from 'react';
import { listeners } from '../../shared/listeners.ts';

export type Theme = 'light' | 'dark';

/** Held in memory until the window's own theme is another. */
let chosen: { theme: Theme; over: Theme } | undefined;
const changed = listeners();

const windowTheme = (): Theme => (document.documentElement.dataset.theme === 'light' ? 'light' : 'dark');

function currentTheme(): Theme {
  const ofWindow = windowTheme();
  if (chosen?.over !== ofWindow) chosen = undefined;
  return chosen?.theme ?? ofWindow;
}

function setTheme(value: string) {
  chosen = { theme: value === 'light' ? 'light' : 'dark', over: windowTheme() };
  changed.tell();
}

const toggle = () => setTheme(currentTheme() === 'light' ? 'dark' : 'light');

function hear(tell: () => void) {
  const watch = new MutationObserver(tell);
  watch.observe(document.documentElement, { attributeFilter: ['data-theme'] });
  const stop = changed.add(tell);
  return () => {
    watch.disconnect();
    stop();
  };
}

/** `setTheme` and `toggle` change all web screens, and not the window. */
export function useWebScreenTheme() {
  const theme = useSyncExternalStore(hear, currentTheme);
  return { theme, isDark: theme === 'dark', isOwn: theme !== windowTheme(), setTheme, toggle };
}
