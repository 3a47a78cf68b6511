import { button, textOf, type Words } from '../shared/element.ts';
import { h } from '../shared/h.ts';
import { t } from '../words/lookup.ts';
import type { Values } from './kept-fields.ts';
import { openDialog } from './open-dialog.ts';
import { laidOver } from './save-over.ts';
import type { CopyPlace } from './working-copy.ts';

export interface LineQuestion {
  title: Words;
  message?: Words;
  placeholder?: Words;
  value?: string;
  maxLength?: number;
  /** The confirming button; "Save" when left out. */
  ok?: Words;
  /** Nothing written is no answer: the question stays. */
  required?: boolean;
  /** What it is about, unless it is a secret: a half-written answer waits there. */
  keeps?: CopyPlace;
  /**
   * What stands there by now, for a text that others change too: theirs isn't replaced unseen. Where it can't be read, the
   * question fails with the reason, and the answer waits in its place.
   */
  latest?(): Promise<string | undefined>;
  /** Does it once the dialog has gone. Where that answers false, the next question of the kind begins with the line. */
  send?(line: string): Promise<boolean>;
  signal?: AbortSignal;
}

/** Asks for one line of text. Answers it as typed, perhaps empty; null when the question went any other way. */
export async function askLine(question: LineQuestion): Promise<string | null> {
  const { title, message, placeholder, value, maxLength, ok = () => t('save'), ...rest } = question;
  const { required, keeps, latest, send, signal } = rest;
  const input = h('input', { dir: 'auto', ariaLabel: textOf(title), placeholder, value, maxLength });
  let failure: unknown;
  /** False when the owner goes on writing. */
  async function isOverLatest(): Promise<boolean> {
    if (!latest || !dialog.kept) return true;
    const read = async (): Promise<Values> => ({ line: (await latest()) ?? value ?? '' });
    return !!(await laidOver<Values>(dialog.kept, {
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
      dialog.node.close(); // what it keeps stays until it was taken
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
