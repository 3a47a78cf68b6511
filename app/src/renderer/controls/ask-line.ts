import { button, textOf, type Words } from '../shared/element.ts';
import { h } from '../shared/h.ts';
import { t } from '../words/lookup.ts';
import type { Values } from './kept-fields.ts';
import { openDialog } from './open-dialog.ts';
import { mergeBeforeSave } from './save-over.ts';
import type { CopyPlace } from './working-copy.ts';

export interface LineQuestion {
  title: Words;
  message?: Words;
  placeholder?: Words;
  value?: string;
  maxLength?: number;
  /** The text of the confirming button; "Save" by default. */
  ok?: Words;
  /** An empty line isn't accepted: the dialog stays open. */
  required?: boolean;
  /** Where a half-written line is kept until the dialog is opened again. Leave `keeps` out for a secret. */
  keeps?: CopyPlace;
  /**
   * Reads the stored text again, which others may have changed, so that it isn't overwritten unseen. On failure
   * `askLine` fails with the reason and keeps the line.
   */
  latest?(): Promise<string | undefined>;
  /** Sends the line after the dialog has closed. If it returns false, the next dialog starts with the line. */
  send?(line: string): Promise<boolean>;
  signal?: AbortSignal;
}

/** Asks for one line of text, which may be empty. Null if the owner closes the dialog without confirming. */
export async function askLine(question: LineQuestion): Promise<string | null> {
  const { title, message, placeholder, value, maxLength, ok = () => t('save'), ...rest } = question;
  const { required, keeps, latest, send, signal } = rest;
  const input = h('input', { dir: 'auto', ariaLabel: textOf(title), placeholder, value, maxLength });
  let failure: unknown;
  /** Merges the line with the stored text, which others may have changed. False if the owner goes on editing. */
  async function isOverLatest(): Promise<boolean> {
    if (!latest || !dialog.kept) return true;
    const read = async (): Promise<Values> => ({ line: (await latest()) ?? value ?? '' });
    return !!(await mergeBeforeSave<Values>(dialog.kept, {
      read,
      nameOf: () => textOf(placeholder ?? title),
      signal,
    }));
  }
  const dialog = openDialog({
    title,
    body: [message ? h('p.muted', message) : null, h('.field', input)],
    actions: [
      button(
        '',
        () => t('cancel'),
        () => dialog.close(),
      ),
      h('button.primary', { type: 'submit' }, ok),
    ],
    async onSubmit() {
      if (required && !input.value.trim()) return input.focus();
      try {
        if (!(await isOverLatest())) return;
      } catch (reason) {
        failure = reason;
        return dialog.node.close();
      }
      dialog.node.returnValue = 'yes';
      if (!send) return dialog.close();
      // `dialog.close()` would also delete the kept line, which is needed if sending fails
      dialog.node.close();
      if (await send(input.value)) dialog.kept?.end();
    },
    keeps: keeps && { ...keeps, fields: { line: input } },
    signal,
  });
  input.select();
  await dialog.closed;
  if (failure) throw failure;
  return dialog.node.returnValue === 'yes' && !signal?.aborted ? input.value : null;
}
