// The text box with the attachments that go with it.
import { $ } from '../../../shared/element.ts';
import type { Draft } from './outgoing-text.ts';

let attachments: Draft['attachments'] = [];
const painters: (() => void)[] = [];

export const box = () => $<HTMLTextAreaElement>('input');

export function boxDraft(): Draft {
  return { text: box().value, attachments };
}

/** A change in the owner's name, as if it had been typed: it becomes the draft. The caret goes to the end. */
export function editBox(change: Partial<Draft>) {
  showInBox({ ...boxDraft(), ...change });
  box().dispatchEvent(new Event('input', { bubbles: true }));
  box().focus();
}

/** Shows a draft that is known already. */
export function showInBox(draft: Draft) {
  // writing the same text again would move the caret and end an input method's word
  if (box().value !== draft.text) box().value = draft.text;
  attachments = draft.attachments;
  for (const paint of painters) paint();
}

/** Unless the owner is at work in another field, a sheet or a screen. */
export function takeFocus() {
  const atWork = 'input, textarea, select, dialog, [role=dialog], [role=menu], [data-keeps-focus]';
  if (!document.activeElement?.closest(atWork)) box().focus();
}

/** So that "undo" can't bring words of one conversation into another. The browser forgets a field that left the page. */
export function forgetEdits() {
  const field = box();
  const hadFocus = document.activeElement === field;
  field.parentNode?.insertBefore(field, field.nextSibling);
  if (hadFocus) field.focus();
}

export function onBoxEdited(listener: () => void) {
  box().addEventListener('input', listener);
}

/** For what looks different with the content of the box, whoever changed it. */
export function paintWithBox(paint: () => void) {
  painters.push(paint);
  onBoxEdited(paint);
}
