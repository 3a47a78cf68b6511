// The form dialog that all dialogs about agents use: fields, a status line and a cancel button.
import './dialogs.css';
import { busyButton } from '../../../controls/busy-button.ts';
import { dialogActions, makeDialog } from '../../../controls/dialogs.ts';
import { whileLocked } from '../../../controls/locked-form.ts';
import { guardLeave } from '../../../controls/open-dialog.ts';
import { keepFields, type Kept, type KeptFields } from '../../../controls/kept-fields.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { el, type Words } from '../../../shared/element.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';

/** Makes a form dialog. After adding the fields, call `holds`: unsaved text is then still there at the next opening. */
export function formDialog(message: { title: Words; body?: Words }, className: string) {
  let kept: KeptFields | undefined;
  const dialog = makeDialog(message, `form-dialog ${className}`);
  guardLeave(dialog);
  const fields = el('div');
  const line = el('p', 'form-line');
  line.role = 'alert';
  const { actions, cancel } = dialogActions(dialog);
  cancel.addEventListener('click', () => kept?.end());
  dialog.append(fields, line, actions);

  function say(words: () => string, tone: 'failure' | 'muted' = 'failure', failure?: unknown) {
    sayFailed(line, failure, words).className = `form-line ${tone}`;
  }

  /**
   * A button that is busy while `work` runs. A failure shows in the dialog, which stays open. With `sends`, the fields
   * are locked meanwhile, and the owner learns of a failure even after closing the dialog.
   */
  function action(className: string, label: Words, work: () => Promise<unknown>, { sends = false } = {}) {
    const run = () => work().catch((failure) => say(() => friendlyError(failure), 'failure', failure));
    return busyButton(className, label, () => {
      line.textContent = '';
      return sends ? whileLocked(dialog, run) : run();
    });
  }

  const holds = (keeps: Kept) => (kept = keepFields(dialog, keeps));

  return { dialog, fields, line, actions, cancel, say, action, holds };
}
