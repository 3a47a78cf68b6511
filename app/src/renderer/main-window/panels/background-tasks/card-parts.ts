// Parts shared by the rows of runs, tasks and screens.
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import type { WordKey } from '../../../words/lookup.ts';
import { relTime } from '../../../words/relative-time.ts';
import { t } from './words.ts';

export const cardTitle = (name: string, time?: string, withoutTime = () => '') =>
  h(
    '.panel-row-title',
    h('bdi', { 'data-row-name': '' }, name),
    h('time', () => relTime(time) || withoutTime()),
  );

export const cardButton = (icon: string, label: WordKey, onClick: () => unknown) =>
  relabel(button('', undefined, onClick), icon, label);

export const relabel = (control: HTMLButtonElement, icon: string, label: WordKey) =>
  fill(control, iconEl(icon, 12), () => t(label));

/** Disables a button whose action is done, and moves the focus from the button to its row. */
export function finish(control: HTMLButtonElement, label?: () => string) {
  if (control === document.activeElement)
    control.closest<HTMLElement>('.panel-row')?.focus({ preventScroll: true });
  if (label) localize(control, label);
  control.disabled = true;
}
