import { markUnderWay } from '../shared/under-way.ts';
import { whileBusy } from './busy-button.ts';

type Entry = HTMLInputElement | HTMLTextAreaElement;

/** Controls that `readOnly` doesn't lock. */
const CHOICE = `select, input:is([type=checkbox], [type=radio], [type=file], [type=range], [type=color]),
  button:is([aria-pressed], [role=radio], [role=switch], [role=option]), .locked-fields button`;
const MOVES_ON = ['Tab', 'Escape', 'F6'];

/** Locks a form while it is sent, since it then closes or empties, and new typing would be lost. The focus stays. */
export async function whileLocked<Answer>(form: HTMLElement, send: () => Answer): Promise<Awaited<Answer>> {
  const letGo = lockFields(form);
  try {
    return await send();
  } finally {
    letGo();
  }
}

/** Locks the fields of a form until the returned function is called. */
export function lockFields(form: HTMLElement): () => void {
  const entries = [...form.querySelectorAll<Entry>('input, textarea')].filter(({ readOnly }) => !readOnly);
  for (const entry of entries) entry.readOnly = true;
  const events = ['mousedown', 'click', 'keydown'];
  for (const type of events) form.addEventListener(type, keepChoice, true);
  const answered = markUnderWay(form, { isSent: true });
  return () => {
    for (const type of events) form.removeEventListener(type, keepChoice, true);
    for (const entry of entries) entry.readOnly = false;
    answered();
  };
}

function keepChoice(event: Event) {
  const movesOn =
    event instanceof KeyboardEvent && (event.ctrlKey || event.metaKey || MOVES_ON.includes(event.key));
  if (movesOn || !(event.target as Element).closest(CHOICE)) return;
  event.preventDefault();
  event.stopPropagation(); // React listens at the root, and would change the value all the same
}

/** Locks the form of a submit button while `send` runs; the button is busy meanwhile. */
export const whileSent = (submit: HTMLButtonElement, send: () => unknown): Promise<void> =>
  whileLocked(submit.form ?? submit, () => whileBusy(submit, send));
