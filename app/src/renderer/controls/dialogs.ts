// Questions and messages that the owner must answer before anything else.
import { button, el, type Words } from '../shared/element.ts';
import { t } from '../words/lookup.ts';

interface Message {
  title: Words;
  body?: Words;
}

let made = 0;

/** True only by the confirming button. A question about something that ends opens with the focus on "cancel". */
export function confirmDialog({
  confirm,
  danger,
  ...message
}: Message & { confirm: Words; danger?: boolean }) {
  const dialog = makeDialog(message);
  const yes = button(danger ? 'danger' : 'primary', confirm, () => dialog.close('yes'));
  const cancel = button(
    '',
    () => t('cancel'),
    () => dialog.close(),
  );
  (danger ? cancel : yes).autofocus = true;
  return showWith(dialog, [yes, cancel]).then(() => dialog.returnValue === 'yes');
}

export function alertDialog(message: Message): Promise<void> {
  const dialog = makeDialog(message);
  dialog.role = 'alertdialog';
  return showWith(dialog, [
    button(
      'primary',
      () => t('ok'),
      () => dialog.close(),
    ),
  ]);
}

/** Shows any dialog until it is closed, then takes it out of the page. */
export function showDialog(dialog: HTMLDialogElement): Promise<void> {
  document.body.append(dialog);
  dialog.showModal();
  return new Promise((resolve) => {
    dialog.addEventListener('close', () => {
      dialog.remove();
      resolve();
    });
  });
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

function showWith(dialog: HTMLDialogElement, buttons: HTMLElement[]) {
  dialog.appendChild(el('div', 'modal-actions')).append(...buttons);
  return showDialog(dialog);
}
