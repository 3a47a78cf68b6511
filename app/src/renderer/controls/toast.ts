// One short line at the foot of the window, which goes by itself.
import './toast.css';
import { h } from '../shared/h.ts';

export type ToastKind = '' | 'ok' | 'error';

let box: HTMLElement | undefined;
let failures = 0;

/** How many failures were told so far. */
export const failuresTold = () => failures;

export function toast(text: string, kind: ToastKind = '', ms = kind === 'error' ? 6000 : 3500) {
  if (kind === 'error') failures++;
  const toasts = (box ??= document.body.appendChild(
    h('.ns-toasts', { role: 'status', 'aria-live': 'polite', popover: 'manual' }),
  ));
  // shown anew, it lies over a dialog that has opened since
  toasts.togglePopover(false);
  toasts.togglePopover(true);
  const line = toasts.appendChild(h('.ns-toast', { class: kind }, text));
  clearOfPressed(toasts);
  const end = () => {
    line.remove();
    window.removeEventListener('click', press, true);
  };
  // the owner has read it, and tries again or goes on
  const press = ({ target }: Event) => (target as Element).closest('button') && end();
  if (kind === 'error') window.addEventListener('click', press, true);
  setTimeout(end, ms);
}

/** What was pressed for it, a retry perhaps, stays in sight. */
function clearOfPressed(toasts: HTMLElement) {
  toasts.style.insetBlockEnd = '';
  const own = toasts.getBoundingClientRect();
  // one that is disabled while it works has lost the focus, though not the pointer
  const pressed = document.querySelectorAll(':is(button, a, input):is(:focus, :hover)');
  const covered = [...pressed]
    .map((one) => one.getBoundingClientRect())
    .filter(
      (its) => own.top < its.bottom && own.bottom > its.top && own.left < its.right && own.right > its.left,
    );
  if (covered.length)
    toasts.style.insetBlockEnd = `${innerHeight - Math.min(...covered.map(({ top }) => top)) + 8}px`;
}
