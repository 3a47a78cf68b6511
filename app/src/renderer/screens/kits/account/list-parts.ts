// A list of things that the owner adds and then acts on.
import { busyButton } from '../../../controls/busy-button.ts';
import { iconEl } from '../../../look/icons.ts';
import { h } from '../../host/index.ts';

/** The page's primary action, until a form or a secret opens with one of its own. */
export const newButton = (label: string, onclick: () => unknown) =>
  h('button.primary.acc-new', { type: 'button', onclick }, iconEl('plus', 15), label);

type Action = [act: string, label: string, work: () => unknown];

/** The buttons under a row's text, when there are too many to stand beside it. Each is busy until its work is done. */
export function rowActions(actions: Action[]): HTMLElement {
  const buttons = actions.map(([act, label, work]) => {
    const made = busyButton('', label, work);
    made.dataset.act = act;
    return made;
  });
  return h('.panel-row-actions.acc-actions', buttons);
}

/** A figure over what it counts, in an `.acc-figures`. */
export const figureTile = (value: string, label: string) =>
  h('.acc-figure', h('strong', value), h('span.ns-faint', label));
