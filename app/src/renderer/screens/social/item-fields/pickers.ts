// The choices that all forms for a piece of content (item) share.
import { labelled } from '../../../controls/fields.ts';
import { fill, h } from '../../host/index.ts';
import { networkIds, networkLabel } from '../../kits/social/index.ts';
import type { Business } from '../records.ts';
import { t } from '../words.ts';

const piecesOf = (text: string, between: RegExp) =>
  text
    .split(between)
    .map((piece) => piece.trim())
    .filter(Boolean);

export const linesOf = (text: string) => piecesOf(text, /\r?\n/);
export const listOf = (text: string) => piecesOf(text, /[,\r\n]/);

interface Picker<Value> {
  node: HTMLElement;
  value(): Value;
  set(value: Value): void;
}

const group = (legend: string, ...buttons: HTMLElement[]) =>
  h('fieldset.hub-picker', h('legend', legend), h('.hub-chips', buttons));

export function platformPicker(chosen: readonly string[], onChange?: () => void): Picker<string[]> {
  let value: string[] = [];
  const buttons = networkIds.map((id) =>
    h('button.ns-chip', { type: 'button', onclick: () => toggle(id) }, networkLabel(id)),
  );
  function toggle(id: string) {
    set(value.includes(id) ? value.filter((one) => one !== id) : [...value, id]);
    onChange?.();
  }
  function set(next: readonly string[]) {
    // networks that this version doesn't know stay chosen
    const others = next.filter((id) => !networkIds.includes(id));
    value = [...networkIds.filter((id) => next.includes(id)), ...others];
    for (const [at, button] of buttons.entries())
      button.ariaPressed = String(value.includes(networkIds[at]!));
  }
  set(chosen);
  return { node: group(t('details.platforms'), ...buttons), value: () => value, set };
}

export function ratingPicker(chosen: number, onChange?: () => void): Picker<number> {
  let value = chosen;
  const buttons = [1, 2, 3, 4, 5].map((stars) =>
    h(
      'button.ghost.hub-star',
      {
        type: 'button',
        ariaLabel: t('details.ratingValue', { n: stars }),
        onclick() {
          set(stars === value ? 0 : stars);
          onChange?.();
        },
      },
      '★',
    ),
  );
  function set(next: number) {
    value = next;
    for (const [at, button] of buttons.entries()) {
      button.classList.toggle('lit', at < value);
      button.ariaPressed = String(at + 1 === value);
    }
  }
  set(chosen);
  return { node: group(t('details.rating'), ...buttons), value: () => value, set };
}

export function businessSelect(businesses: readonly Business[], chosen: string) {
  const select = h('select');
  function offer(all: readonly Business[]) {
    const wanted = select.value || chosen;
    const known = all.find(({ id }) => id === wanted) ?? all[0];
    fill(
      select,
      all.map(({ id, label }) => h('option', { value: id }, label)),
    );
    select.value = known?.id ?? '';
  }
  offer(businesses);
  return { node: labelled(t('details.business'), select), select, offer };
}
