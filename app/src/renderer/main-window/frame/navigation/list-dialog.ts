import { closeCross, makeDialog } from '../../../controls/dialogs.ts';
import { t, type WordKey } from '../../../words/lookup.ts';

/** A dialog that only shows a list: its close button, Escape and a click outside all close it. */
export function listDialog(title: WordKey, className: string) {
  const dialog = makeDialog({ title: () => t(title) }, `list-dialog ${className}`);
  const closeButton = closeCross(() => dialog.close());
  dialog.setAttribute('closedby', 'any');
  dialog.prepend(closeButton);
  return { dialog, closeButton };
}
