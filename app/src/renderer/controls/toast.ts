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
  setTimeout(() => line.remove(), ms);
}
