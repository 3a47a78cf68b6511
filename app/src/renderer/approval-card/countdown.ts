import { el } from '../shared/element.ts';
import { localize } from '../shared/localized-nodes.ts';
import { minutesAndSeconds } from '../shared/platform-time.ts';
import { t } from '../words/lookup.ts';

/** The time until a request expires; empty if it never does. The timer stops once the element has left the page. */
export function countdown(expiresAt: number): HTMLElement {
  const clock = el('span', 'ask-countdown');
  if (!expiresAt) return clock;
  clock.role = 'timer';
  localize(clock, () => t('perm_time_left'), 'ariaLabel');
  const paint = () => (clock.textContent = minutesAndSeconds(expiresAt - Date.now()));
  const timer = setInterval(() => (clock.isConnected ? paint() : clearInterval(timer)), 1000);
  paint();
  return clock;
}
