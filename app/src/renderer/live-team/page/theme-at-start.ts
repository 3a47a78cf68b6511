// Runs in the page's head, so that the theme is set before the first paint. In the app the first start is dark and
// shows tasks as circles; on the platform's site the page starts light.
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { desktop, THEME_KEY } from './environment.ts';
import { applyTheme, readTheme } from './theme.ts';

if (desktop) {
  if (storedChoice(THEME_KEY) === null) storeChoice(THEME_KEY, 'dark');
  if (storedChoice('agentsLive.orbit') === null) storeChoice('agentsLive.orbit', '1');
}
applyTheme(readTheme());
