import { button, textOf, type Words } from '../shared/element.ts';
import { h } from '../shared/h.ts';
import { t } from '../words/lookup.ts';
import { openDialog } from './open-dialog.ts';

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
  signal?: AbortSignal;
}

/** Asks for one line of text. Answers it as typed, perhaps empty; null when the question went any other way. */
export async function askLine(question: LineQuestion): Promise<string | null> {
  const { title, message, placeholder, value, maxLength, ok = () => t('save'), required, signal } = question;
  const input = h('input', {
    ...{ dir: 'auto', ariaLabel: textOf(title), placeholder, value, maxLength },
    'data-passing': '', // one line is soon written again
  });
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
    onSubmit: () => (required && !input.value.trim() ? input.focus() : dialog.node.close('yes')),
    signal,
  });
  input.select();
  await dialog.closed;
  return dialog.node.returnValue === 'yes' && !signal?.aborted ? input.value : null;
}
