// Questions and messages that the owner must answer before anything else.
import { button, el, textOf, type Words } from '../shared/element.ts';
import { localize } from '../shared/localized-nodes.ts';
import { t } from '../words/lookup.ts';

interface Message {
  title: Words;
  body?: Words;
}

let made = 0;

interface Question extends Message {
  /** What the owner is to look at, or to fill in, before answering. */
  content?: Node[];
  confirm: Words;
  cancel?: Words;
  danger?: boolean;
  /** Whose language and theme it takes; the window's else. */
  within?: HTMLElement;
  /** Takes the question back. */
  signal?: AbortSignal;
}

/** True only by the confirming button. A question about something that ends opens with the focus on "cancel". */
export function confirmDialog(question: Question) {
  const {
    content = [],
    confirm,
    cancel: back,
    danger,
    within = document.body,
    signal,
    ...message
  } = question;
  const dialog = makeDialog(message);
  const yes = button(danger ? 'danger' : 'primary', confirm, () => dialog.close('yes'));
  const { actions, cancel } = dialogActions(dialog, yes);
  if (back) localize(cancel, () => textOf(back));
  (danger ? cancel : yes).autofocus = true;
  dialog.append(...content, actions);
  const show = () => within.appendChild(dialog).showModal();
  return showDialog(dialog, signal, show).then(() => dialog.returnValue === 'yes' && !signal?.aborted);
}

export function alertDialog(message: Message): Promise<void> {
  const dialog = makeDialog(message);
  dialog.role = 'alertdialog';
  dialog.appendChild(el('div', 'modal-actions')).append(
    button(
      'primary',
      () => t('ok'),
      () => dialog.close(),
    ),
  );
  return showDialog(dialog);
}

/** The buttons at the foot of a dialog, in the app's one order: "Cancel" first, the main action last. */
export function dialogActions(dialog: HTMLDialogElement, ...deeds: HTMLElement[]) {
  const cancel = button(
    '',
    () => t('cancel'),
    () => dialog.close(),
  );
  const actions = el('div', 'modal-actions');
  actions.append(cancel, ...deeds);
  return { actions, cancel };
}

/**
 * Shows any dialog until it is closed or `signal` fires, then takes it out of the page. Whatever else lies over the window
 * is a `popover` or stands in such a dialog: only then do placed pages step aside for it.
 */
export function showDialog(
  dialog: HTMLDialogElement,
  signal?: AbortSignal,
  show = () => document.body.appendChild(dialog).showModal(),
): Promise<void> {
  if (signal?.aborted) return Promise.resolve();
  const close = () => dialog.close();
  signal?.addEventListener('abort', close);
  show();
  focusControl(dialog);
  return new Promise((resolve) => {
    dialog.addEventListener('close', () => {
      signal?.removeEventListener('abort', close);
      dialog.remove();
      resolve();
    });
  });
}

/**
 * The browser gives the focus to the first thing that can have it: a body that scrolls, or the "Discard" above what the owner
 * had begun, which the next Enter would press.
 */
export function focusControl(dialog: HTMLDialogElement) {
  if (!document.activeElement?.matches('.ns-dialog-body, .kept-line *')) return;
  const controls = ':is(input, select, textarea, button):enabled:not(.kept-line *), a[href]';
  dialog.querySelector<HTMLElement>(controls)?.focus();
}

/** A dialog named by its heading, for `showDialog`. */
export function makeDialog({ title, body }: Message, className = 'confirm-dialog'): HTMLDialogElement {
  const dialog = el('dialog', `command-dialog ${className}`);
  const heading = dialog.appendChild(el('h2', '', title));
  heading.id = `dialog-title-${++made}`;
  dialog.setAttribute('aria-labelledby', heading.id);
  if (body) dialog.append(el('p', 'muted', body));
  return dialog;
}
