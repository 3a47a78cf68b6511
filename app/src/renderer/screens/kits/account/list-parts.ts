// Parts of a list to which the owner adds things, such as keys.
import { busyButton } from '../../../controls/busy-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { h } from '../../host/index.ts';

/** The page's primary button, which looks plain while a form or a secret with a primary button is open. */
export const newButton = (label: string, onclick: () => unknown) =>
  h('button.primary.acc-new', { type: 'button', onclick }, iconEl('plus', 15), label);

type Action = [act: string, label: string, work: () => unknown];

/** Buttons under a row's text, for rows with many buttons. Each button is busy until its work is done. */
export function rowActions(actions: Action[]): HTMLElement {
  const buttons = actions.map(([act, label, work]) => {
    const made = busyButton('', label, work);
    made.dataset.act = act;
    return made;
  });
  return h('.panel-row-actions.acc-actions', buttons);
}

/** A figure above its label, for an `.acc-figures`. */
export const figureTile = (value: string, label: string) =>
  h('.acc-figure', h('strong', value), h('span.ns-faint', label));
