// Dialogs that ask or tell the owner something, and that the owner has to close before going on.
import { button, el, textOf, type Words } from '../shared/element.ts';
import { localize } from '../shared/localized-nodes.ts';
import { t } from '../words/lookup.ts';
import { iconButton } from './icon-button.ts';

interface Message {
  title: Words;
  body?: Words;
}

let made = 0;

interface Question extends Message {
  /** Elements that the owner should read or fill in before answering. */
  content?: Node[];
  confirm: Words;
  cancel?: Words;
  danger?: boolean;
  /** The element whose language and theme the dialog takes; the page by default. */
  within?: HTMLElement;
  /** Closes the dialog, which counts as "no". */
  signal?: AbortSignal;
}

/** Asks a question. True only for the confirming button. With `danger`, the focus starts on "Cancel". */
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

/** The buttons at the foot of a dialog, in the same order everywhere: "Cancel" first, the main action last. */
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
 * Shows a dialog until it is closed or `signal` fires. Anything else that covers the window must be a `popover` or
 * stand in such a dialog: the web pages shown in the window, which lie above our own page, make room only for these.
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
 * Moves the focus to the first control of the dialog's content. If the owner left changes unsaved when the dialog was
 * last open, a note offers to discard them. The browser may have focused its "Discard" button, which the next Enter
 * would press.
 */
export function focusControl(dialog: HTMLDialogElement) {
  if (!document.activeElement?.matches('.ns-dialog-body, .earlier-changes *')) return;
  const controls = ':is(input, select, textarea, button):enabled:not(.earlier-changes *), a[href]';
  dialog.querySelector<HTMLElement>(controls)?.focus();
}

/** The close button in a dialog's corner. */
export function closeCross(close: () => unknown): HTMLButtonElement {
  const cross = iconButton('close', () => t('close'), close);
  cross.classList.add('modal-close');
  return cross;
}

/** Builds a dialog labelled by its heading; show it with `showDialog`. */
export function makeDialog({ title, body }: Message, className = 'confirm-dialog'): HTMLDialogElement {
  const dialog = el('dialog', `command-dialog ${className}`);
  const heading = dialog.appendChild(el('h2', '', title));
  heading.id = `dialog-title-${++made}`;
  dialog.setAttribute('aria-labelledby', heading.id);
  if (body) dialog.append(el('p', 'muted', body));
  return dialog;
}
