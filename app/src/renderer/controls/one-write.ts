// One change, saved on its own: the control is busy meanwhile, and its row tells how it went. A row is the nearest
// `.set-row` or element marked `data-write-row`; its `.set-text` and `.set-control` are used where it has them.
import { MARK, messageOf } from '../../shared/error-mark.ts';
import { iconEl } from '../look/icons.ts';
import { el, textOf, type Words } from '../shared/element.ts';
import { nameControl } from '../shared/localized-nodes.ts';
import { isUnsure } from '../shared/unanswered.ts';
import { friendlyError } from '../words/failure-sentences.ts';
import { t, type WordKey } from '../words/lookup.ts';
import { whileBusy } from './busy-button.ts';
import { tellUnfinished } from './unfinished.ts';

const markStands = { saved: 1800, failed: 4000 };

/** The panel or dialog in which each control has begun its change. */
const begunIn = new WeakMap<HTMLElement, string>();

export interface WriteOptions {
  /** The sentence for a value that the platform refuses. */
  refusal?: WordKey;
  /** The sentence for a failure of no known kind. */
  fallback?: WordKey;
  /** The caller's own sentence for any failure. */
  explain?(failure: unknown): string;
  /** False for an action that is no setting: it gets the sentence, but no mark. */
  marks?: boolean;
}

/** Answers whether `work` was done: false after a failure, and while the control is at work already. Never fails. */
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
      unsure = isUnsure(failure); // a mark would say that it wasn't saved
      const usual = () => (refusal && isRefusal(failure) ? t(refusal) : friendlyError(failure, fallback));
      sayWhy(control, explain ? () => explain(failure) : usual);
    }
    if (marks && !unsure) flash(control, done);
  });
  return done;
}

/**
 * The one sentence under the row's text; `null` takes it away. What became of a change is told at the foot of the window
 * where the owner doesn't see the row any more.
 */
export function sayWhy(control: HTMLElement, sentence: Words | null) {
  const row = rowOf(control);
  row?.querySelector('.write-why')?.remove();
  if (sentence === null) return;
  const place = begunIn.get(control);
  if (place && !row?.checkVisibility()) tellUnfinished(place, textOf(sentence));
  if (!row) return;
  const why = el('p', 'write-why', sentence);
  why.role = 'alert';
  why.dir = 'auto';
  // in a setting it takes a line of its own, so that the control stays under the pointer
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

/** The platform didn't take what was entered. */
export const isRefusal = (failure: unknown) =>
  ['400', '422'].includes(MARK.exec(messageOf(failure))?.[1] ?? '');
