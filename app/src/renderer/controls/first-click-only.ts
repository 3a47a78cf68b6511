import { dropClick } from '../shared/presses.ts';

/** For a button of a row that goes with its click: the second half of a double click would meet the row that has moved up. */
export function firstClickOnly<Control extends HTMLElement>(control: Control): Control {
  control.addEventListener('click', (click) => click.detail > 1 && dropClick(click), true);
  return control;
}
