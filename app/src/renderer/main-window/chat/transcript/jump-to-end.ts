// The button that leads back to the newest message after the owner has scrolled up.
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t } from '../../../words/lookup.ts';
import type { StayAtEnd } from '../../../shared/stay-at-end.ts';

const worthScrolling = 80;

export function jumpToEnd(scroller: HTMLElement, end: StayAtEnd) {
  const holder = el('div', 'jump-place');
  const button = holder.appendChild(el('button', 'jump-end hidden'));
  const label = el('span', '', () => t('jump_to_end'));
  button.append(iconEl('chevron', 14), label);

  function markNew(hasNew: boolean) {
    if (button.classList.contains('has-new') === hasNew) return;
    button.classList.toggle('has-new', hasNew);
    localize(label, () => t(hasNew ? 'jump_to_new' : 'jump_to_end'));
  }

  function paint() {
    const away = !end.following() && scroller.scrollHeight - scroller.clientHeight > worthScrolling;
    button.classList.toggle('hidden', !away);
    if (end.following()) markNew(false);
  }

  end.onMoved(paint);
  button.addEventListener('click', () => {
    end.pinToEnd(true);
    scroller.focus({ preventScroll: true }); // the button is about to disappear
    paint();
  });
  return { holder, somethingCame: () => markNew(!end.following()) };
}
