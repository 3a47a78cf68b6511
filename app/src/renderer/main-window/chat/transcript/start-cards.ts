// The start of an empty conversation: four requests to begin with.
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { t } from '../../../words/lookup.ts';

const starters = [
  ['inbox', 'mail'],
  ['meeting', 'clock'],
  ['leads', 'target'],
  ['research', 'search'],
] as const;

/** What an empty conversation shows. Each card passes its request to `choose` when pressed; nothing is sent. */
export function openingCards(choose: (request: string) => void): HTMLElement {
  const grid = el('div', 'start-grid');
  for (const [key, icon] of starters) {
    const card = grid.appendChild(el('button', 'start-card'));
    card.appendChild(el('span', 'start-card-title')).append(
      iconEl(icon, 15),
      el('span', '', () => t(`start_${key}_title`)),
    );
    card.append(el('span', 'start-card-body', () => t(`start_${key}_body`)));
    card.addEventListener('click', () => choose(t(`start_${key}_prompt`)));
  }
  const start = el('div', 'start');
  start.append(
    el('h2', 'start-title', () => t('start_title')),
    grid,
  );
  return start;
}
