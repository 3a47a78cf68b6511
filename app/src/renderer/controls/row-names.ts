// A list says "Delete" again and again. Who sees it finds of what beside the button; who hears it is told in the button's
// name, behind its own words: "Delete Lunch menu". Every row has this by itself.
import { inSlices } from '../shared/when-idle.ts';
import { namesOfRow, ownParts, ROW, wordsOf } from './row-beginnings.ts';

const BUTTON = 'button, select, a[href], [role=button], [role=switch]';

/** Where something was drawn, and what. A reply that streams in brings both with every frame, so they only wait here. */
const changed = new Set<Node>();
const drawn = new Set<Node>();
const due = new Set<HTMLElement>();
/** What each button was named by from here. A better beginning may have come since, or the button have gone to another row. */
const given = new WeakMap<HTMLElement, readonly Element[]>();

export function startRowNames() {
  new MutationObserver((changes) => {
    for (const { target, addedNodes } of changes) {
      changed.add(target);
      for (const node of addedNodes) drawn.add(node);
    }
    nameWhenIdle();
  }).observe(document.body, { childList: true, subtree: true });
}

const nameWhenIdle = inSlices((hasTime) => {
  for (const place of changed) if (place.isConnected) noteRow((place as Element).closest<HTMLElement>(ROW));
  for (const node of drawn)
    if (node.isConnected && node instanceof HTMLElement) rowsIn(node).forEach(noteRow);
  changed.clear();
  drawn.clear();
  for (const row of due) {
    due.delete(row);
    if (row.isConnected) nameButtons(row);
    if (!hasTime()) break;
  }
  return due.size > 0;
});

const noteRow = (row: HTMLElement | null) => row && due.add(row);

const rowsIn = (node: HTMLElement) => [
  ...(node.matches(ROW) ? [node] : []),
  ...node.querySelectorAll<HTMLElement>(ROW),
];

function nameButtons(row: HTMLElement) {
  const buttons = ownParts(row, BUTTON);
  if (!buttons.length) return;
  const names = namesOfRow(row);
  for (const button of buttons) {
    const present =
      button.ariaLabelledByElements?.filter((part) => part !== button && part.isConnected) ?? [];
    if (present.some((part) => !given.get(button)?.includes(part))) continue; // named by its own list
    const unsaid = names.filter((name) => !isSaid(name, row, button));
    if (unsaid.length === present.length && unsaid.every((name) => present.includes(name))) continue;
    button.ariaLabelledByElements = unsaid.length ? [button, ...unsaid] : null;
    given.set(button, unsaid);
  }
}

function isSaid(name: Element, row: Element, button: HTMLElement) {
  const words = wordsOf(name);
  const said = wordsOf(button.closest('label') ?? button) || button.title;
  return (words && said.includes(words)) || (name !== row && name.contains(button));
}
