// Saves a single change: the control is busy meanwhile, and its row shows whether it was saved. The row is the nearest
// `.set-row` or `data-write-row`; the result appears in its `.set-text` and `.set-control`, if it has them.
import { MARK, messageOf } from '../../shared/error-mark.ts';
import { iconEl } from '../look/icons.ts';
import { el, textOf, type Words } from '../shared/element.ts';
import { nameControl } from '../shared/localized-nodes.ts';
import { isUnsure } from '../shared/unanswered.ts';
import { friendlyError } from '../words/failure-sentences.ts';
import { t, type WordKey } from '../words/lookup.ts';
import { whileBusy } from './busy-button.ts';
import { sayFailed } from './failure-lines.ts';
import { reportLateFailure } from './late-failures.ts';

const markStands = { saved: 1800, failed: 4000 };

/** The title of the panel or dialog in which each control's change was started. */
const begunIn = new WeakMap<HTMLElement, string>();

interface WriteOptions {
  /** The text for a value that the platform refuses. */
  refusal?: WordKey;
  /** The text for an unknown kind of failure. */
  fallback?: WordKey;
  /** Returns the text for a failure, in place of the usual ones. */
  explain?(failure: unknown): string;
  /** Whether a mark shows the result. False for an action that isn't a setting: then only a failure is explained. */
  marks?: boolean;
}

/** Runs `work` and returns whether it succeeded: false after a failure, or if the control was busy. Never throws. */
export async function oneWrite(
  control: HTMLElement,
  work: () => unknown,
  { refusal, fallback, explain, marks = true }: WriteOptions = {},
): Promise<boolean> {
  let done = false;
  let unsure = false;
  begunIn.set(control, placeAround(control));
  await whileBusy(control, async () => {
    try {
      await work();
      done = true;
      sayWhy(control, null);
    } catch (failure) {
      unsure = isUnsure(failure); // whether the change was saved is unknown, so no mark is shown
      const usual = () => (refusal && isRefusal(failure) ? t(refusal) : friendlyError(failure, fallback));
      sayWhy(control, explain ? () => explain(failure) : usual, failure);
    }
    if (marks && !unsure) flash(control, done);
  });
  return done;
}

/**
 * Shows a sentence under the row's text, or as a toast if the row is gone. `null` removes it. `failure` is what was
 * thrown, if the sentence explains an error.
 */
export function sayWhy(control: HTMLElement, sentence: Words | null, failure?: unknown) {
  const row = rowOf(control);
  row?.querySelector('.write-why')?.remove();
  if (sentence === null) return;
  const place = begunIn.get(control);
  if (place && !row?.checkVisibility()) reportLateFailure(place, textOf(sentence), failure ?? control);
  if (!row) return;
  const why = sayFailed(el('p', 'write-why'), failure, sentence);
  why.role = 'alert';
  why.dir = 'auto';
  // in a settings row the sentence gets a line of its own, so that the control doesn't move under the pointer
  const text = row.matches('.set-row') ? null : row.querySelector('.set-text');
  (text ?? row).append(why);
}

function flash(control: HTMLElement, saved: boolean) {
  const row = rowOf(control);
  if (!row) return;
  const outcome = saved ? 'saved' : 'failed';
  const name = () => t(saved ? 'saved' : 'set_not_saved');
  const mark = el('span', `write-mark ${outcome}`);
  mark.role = 'status';
  mark.append(iconEl(saved ? 'check' : 'close', 14));
  nameControl(mark, name);

  row.querySelector('.write-mark')?.remove();
  const slot = row.querySelector('.set-control');
  if (slot) slot.prepend(mark);
  else (control.closest('.toggle, .segmented') ?? control).before(mark);
  setTimeout(() => mark.remove(), markStands[outcome]);
}

const placeAround = (control: HTMLElement) =>
  control.closest(':is(section, aside)[aria-labelledby], dialog, [role=dialog]')?.ariaLabelledByElements?.[0]
    ?.textContent ?? '';

const rowOf = (control: HTMLElement) => control.closest('.set-row, [data-write-row]');

/** Whether the platform refused the values that were entered. */
export const isRefusal = (failure: unknown) =>
  ['400', '422'].includes(MARK.exec(messageOf(failure))?.[1] ?? '');
