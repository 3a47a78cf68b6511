// The text box and its attachments.
import { placeOfFocus } from '../../../controls/lost-focus.ts';
import { $ } from '../../../shared/element.ts';
import type { Draft } from './outgoing-text.ts';

let attachments: Draft['attachments'] = [];
const painters: (() => void)[] = [];

export const box = () => $<HTMLTextAreaElement>('input');

export function boxDraft(): Draft {
  return { text: box().value, attachments };
}

/** Changes the draft as if the owner had typed it, and puts the caret at the end. */
export function editBox(change: Partial<Draft>) {
  showInBox({ ...boxDraft(), ...change });
  box().dispatchEvent(new Event('input', { bubbles: true }));
  box().focus();
}

/** Shows a draft without saving it again. */
export function showInBox(draft: Draft) {
  // setting the same text again would move the caret and interrupt an input method
  if (box().value !== draft.text) box().value = draft.text;
  attachments = draft.attachments;
  for (const paint of painters) paint();
}

/**
 * Focuses the box, unless the owner is using another field, a dialog, a menu, the list of conversations, or a screen
 * that is open beside the chat.
 */
export function takeFocus() {
  const atWork = 'input, textarea, select, dialog, [role=dialog], [role=menu], [data-keeps-focus]';
  if (!placeOfFocus().closest(atWork)) box().focus();
}

/** Clears the undo history by reinserting the field: "undo" must not restore text of another conversation. */
export function forgetEdits() {
  const field = box();
  const hadFocus = document.activeElement === field;
  field.parentNode?.insertBefore(field, field.nextSibling);
  if (hadFocus) field.focus();
}

export function onBoxEdited(listener: () => void) {
  box().addEventListener('input', listener);
}

/** Registers `paint`, which runs whenever the content of the box changes, no matter who changed it. */
export function paintWithBox(paint: () => void) {
  painters.push(paint);
  onBoxEdited(paint);
}
