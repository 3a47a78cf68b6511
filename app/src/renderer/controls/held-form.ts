import { whileBusy } from './busy-button.ts';

type Entry = HTMLInputElement | HTMLTextAreaElement;

/**
 * Sends a form that closes or empties itself afterwards. Nothing is typed there meanwhile, to be lost with it or to stand
 * in the next one. The fields keep the focus.
 */
export async function whileHeld<Answer>(form: HTMLElement, send: () => Answer): Promise<Awaited<Answer>> {
  const entries = [...form.querySelectorAll<Entry>('input, textarea')].filter(({ readOnly }) => !readOnly);
  for (const entry of entries) {
    entry.readOnly = true;
    entry.dataset.sending = ''; // it is the owner's text all the same
  }
  try {
    return await send();
  } finally {
    for (const entry of entries) {
      entry.readOnly = false;
      delete entry.dataset.sending;
    }
  }
}

/** The same for the button that sends it, which is busy meanwhile. */
export const whileSent = (submit: HTMLButtonElement, send: () => unknown): Promise<void> =>
  whileHeld(submit.form ?? submit, () => whileBusy(submit, send));
