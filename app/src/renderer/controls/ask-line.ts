import { button, textOf, type Words } from '../shared/element.ts';
import { h } from '../shared/h.ts';
import { t } from '../words/lookup.ts';
import { openDialog } from './open-dialog.ts';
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
  signal?: AbortSignal;
}

/** Asks for one line of text. Answers it as typed, perhaps empty; null when the question went any other way. */
export async function askLine(question: LineQuestion): Promise<string | null> {
  const { title, message, placeholder, value, maxLength, ok = () => t('save'), ...rest } = question;
  const { required, keeps, signal } = rest;
  const input = h('input', { dir: 'auto', ariaLabel: textOf(title), placeholder, value, maxLength });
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
    onSubmit() {
      if (required && !input.value.trim()) return input.focus();
      dialog.node.returnValue = 'yes';
      dialog.close();
    },
    keeps: keeps && { ...keeps, fields: { line: input } },
    signal,
  });
  input.select();
  await dialog.closed;
  return dialog.node.returnValue === 'yes' && !signal?.aborted ? input.value : null;
}
