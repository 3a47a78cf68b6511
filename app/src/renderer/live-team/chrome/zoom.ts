import { $ } from '../../shared/element.ts';
import { fill, h } from '../../shared/h.ts';
import { t, type CanvasWord } from '../words/words.ts';
import { iconButton } from './icon-button.ts';
import { currentView } from './views.ts';

/** When the owner last moved or scaled a view by hand. */
export let lastUserMove = 0;
export const userMoved = () => void (lastUserMove = Date.now());

const percent = h('span.pct');

export function showPercent(value: number) {
  const text = `${value}%`;
  if (percent.textContent !== text) percent.textContent = text;
}

export function zoomBy(direction: 1 | -1 | 0) {
  userMoved();
  currentView()?.zoom(direction);
}

export function buildZoom() {
  const button = (icon: string, word: CanvasWord, direction: 1 | -1 | 0) => {
    const made = iconButton(icon, t(word), () => zoomBy(direction));
    made.dataset.eachClick = '';
    return made;
  };
  fill(
    $('zoom'),
    button('minus', 'zoomOut', -1),
    percent,
    button('plus', 'zoomIn', 1),
    button('fit', 'fit', 0),
  );
  showPercent(100);
}
