// Building blocks for the two tabs of the dialog "Add to your team".
import { h, type Child } from '../../shared/h.ts';

export interface Parts {
  body: Child;
  foot: Child;
}

export const main = (words: string, run: () => unknown, disabled = false) =>
  h('button.primary', { type: 'button', disabled, onclick: run }, words);

/** A labelled field. Everything typed is stored in the state at once, so that the dialog can be redrawn at any time. */
export function field(
  label: string,
  value: string,
  typed: (value: string) => void,
  more: object = {},
  rows = 0,
) {
  const oninput = ({ target }: Event) => typed((target as HTMLInputElement).value.trim());
  const props = { value, dir: 'auto', oninput, ...more };
  return h('label.field', h('span', label), rows ? h('textarea', { rows, ...props }) : h('input', props));
}

export const tile = (key: string, isChosen: boolean, choose: () => void, title: string, ...lines: Child[]) =>
  h(
    'button.na-tile',
    { type: 'button', dataset: { key }, 'aria-pressed': String(isChosen), onclick: choose },
    h('b', { dir: 'auto' }, title),
    ...lines,
  );

export const line = (text: string) => text && h('small', { dir: 'auto' }, text);
