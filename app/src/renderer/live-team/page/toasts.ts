// Short notices at the bottom of the page, some with a button.
import { $ } from '../../shared/element.ts';
import { h } from '../../shared/h.ts';

const MOST = 3;
const LASTS = 7000;

export function toast(text: string, action = '', callback?: () => void, ms = LASTS) {
  const area = $('toasts');
  const notice = h('.toast', { role: 'status', dir: 'auto' }, h('span', text));
  if (action) {
    const act = () => {
      notice.remove();
      callback?.();
    };
    notice.append(h('button.ghost', { type: 'button', onclick: act }, action));
  }
  area.append(notice);
  // closes and reopens the notices, so that they lie above dialogs that have opened since
  area.togglePopover(false);
  area.togglePopover(true);
  while (area.childElementCount > MOST) area.firstElementChild!.remove();
  setTimeout(() => notice.remove(), ms);
}
