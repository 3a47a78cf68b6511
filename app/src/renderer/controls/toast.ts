// A short message at the foot of the window that disappears by itself.
import './toast.css';
import { h } from '../shared/h.ts';

export type ToastKind = '' | 'ok' | 'error';

let box: HTMLElement | undefined;

export function toast(text: string, kind: ToastKind = '', ms = kind === 'error' ? 6000 : 3500) {
  const toasts = (box ??= document.body.appendChild(
    h('.ns-toasts', { role: 'status', 'aria-live': 'polite', popover: 'manual' }),
  ));
  // opening the popover again puts it above dialogs that opened since
  toasts.togglePopover(false);
  toasts.togglePopover(true);
  const line = toasts.appendChild(h('.ns-toast', { class: kind }, text));
  clearOfPressed(toasts);
  const end = () => {
    line.remove();
    window.removeEventListener('click', press, true);
  };
  // a click on any button shows that the owner has read the error
  const press = ({ target }: Event) => (target as Element).closest('button') && end();
  if (kind === 'error') window.addEventListener('click', press, true);
  setTimeout(end, ms);
}

/** Moves the toasts above the control that was just pressed, such as a retry button. */
function clearOfPressed(toasts: HTMLElement) {
  toasts.style.insetBlockEnd = '';
  const own = toasts.getBoundingClientRect();
  // a control disabled while it works has lost the focus, but is still under the pointer
  const pressed = document.querySelectorAll(':is(button, a, input):is(:focus, :hover)');
  const covered = [...pressed]
    .map((one) => one.getBoundingClientRect())
    .filter(
      (its) => own.top < its.bottom && own.bottom > its.top && own.left < its.right && own.right > its.left,
    );
  if (covered.length)
    toasts.style.insetBlockEnd = `${innerHeight - Math.min(...covered.map(({ top }) => top)) + 8}px`;
}
