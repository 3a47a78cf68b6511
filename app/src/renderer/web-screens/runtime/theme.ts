// The theme of web screens: the window's, unless the owner has chosen the other one in a web screen. In that case
// `host/web-screen.tsx` sets it on the screens as `data-theme`, which gives all their styles the colours of that theme.
import { useSyncExternalStore } from 'react';
import { listeners } from '../../shared/listeners.ts';

type Theme = 'light' | 'dark';

/** A theme chosen in a web screen, until the window's own theme changes. */
let chosen: { theme: Theme; over: Theme } | undefined;
const changed = listeners();

const windowTheme = (): Theme => (document.documentElement.dataset.theme === 'light' ? 'light' : 'dark');

function currentTheme(): Theme {
  const ofWindow = windowTheme();
  if (chosen?.over !== ofWindow) chosen = undefined;
  return chosen?.theme ?? ofWindow;
}

function toggle() {
  chosen = { theme: currentTheme() === 'light' ? 'dark' : 'light', over: windowTheme() };
  changed.tell();
}

function hear(tell: () => void) {
  const watch = new MutationObserver(tell);
  watch.observe(document.documentElement, { attributeFilter: ['data-theme'] });
  const stop = changed.add(tell);
  return () => {
    watch.disconnect();
    stop();
  };
}

/** `toggle` changes the theme of all web screens, but not of the window. */
export function useWebScreenTheme() {
  const theme = useSyncExternalStore(hear, currentTheme);
  return { theme, isDark: theme === 'dark', isOwn: theme !== windowTheme(), toggle };
}
