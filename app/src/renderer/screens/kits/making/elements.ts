// The elements from which the studios are built, such as the video studio. They wrap the window's controls.
import { busyButton, whileBusy } from '../../../controls/busy-button.ts';
import { makeToggle } from '../../../controls/fields.ts';
import { tabBar } from '../../../controls/tabs.ts';
import { iconEl } from '../../../look/icons.ts';
import { isProps, nodesOf, type Props } from '../../../shared/h.ts';
import { t } from '../../../words/lookup.ts';
import { errorText, h as element, type Child } from '../../host/index.ts';

export { field } from '../../host/index.ts';

/** Like the host's `h`, but `class` replaces the classes in `spec`, `text` is a child, and 0 is never left out. */
export function h<Spec extends string>(
  spec: Spec,
  first?: Props | Child,
  ...rest: Child[]
): ReturnType<typeof element<Spec>> {
  if (!isProps(first)) return element(spec, null, first, rest);
  const { class: classes, text, ...props } = first;
  const made = element(spec, props, text as Child, rest);
  if (typeof classes === 'string') made.className = classes;
  return made;
}

export function append<Parent extends Element>(parent: Parent, ...children: Child[]): Parent {
  parent.append(...nodesOf(children));
  return parent;
}

export const icon = (name: string, size = 16) => iconEl(name, size);

/** "ghost" for secondary buttons, "primary" for the one next step, "danger" for what deletes or ends something. */
export type ButtonKind = 'plain' | 'ghost' | 'primary' | 'danger';

interface ButtonOptions {
  kind?: ButtonKind;
  icon?: string;
  /** The tooltip, and the accessible name if the button shows only an icon. */
  title?: string;
  disabled?: boolean;
  small?: boolean;
}

/** A button that is busy until `onClick` is done, which has to report its own failures. */
export function button(
  label: Child,
  onClick?: (event: Event) => unknown,
  { kind = 'ghost', icon: drawing, title, disabled, small }: ButtonOptions = {},
): HTMLButtonElement {
  const made = element(
    'button',
    { type: 'button', class: kind === 'plain' ? '' : kind, disabled, onclick },
    drawing && icon(drawing, small ? 14 : 15),
    label,
  );
  if (small) made.classList.add('tiny-btn');
  if (title) made.dataset.tip = title;
  if (title && !label) made.ariaLabel = title;
  return made;

  function onclick(event: Event) {
    void whileBusy(made, () => onClick?.(event));
  }
}

interface TabItem<Key extends string> {
  key: Key;
  label: Child;
  icon?: string;
  badge?: string | number;
}

/** Selects `initial` without calling `onChange`, which is called for every later selection, even of the current tab. */
export function tabs<Key extends string>(
  items: (TabItem<Key> | false | null | undefined)[],
  onChange: (key: Key) => unknown,
  initial?: Key,
) {
  let isSilent = false;
  const bar = tabBar(
    items
      .filter((item) => !!item)
      .map(({ key, label, icon: drawing, badge }) => ({
        id: key,
        label: [
          drawing && icon(drawing, 14),
          label,
          badge !== undefined && element('span.ns-badge', null, badge),
        ],
      })),
    ({ id }) => isSilent || void onChange(id as Key),
  );
  function select(key: Key, silent = false) {
    isSilent = silent;
    try {
      bar.select(key);
    } finally {
      isSilent = false;
    }
  }
  if (initial !== undefined) select(initial, true);
  return {
    node: bar.node,
    select,
    get current() {
      return bar.current() as Key | '';
    },
  };
}

export const input = (attributes: Props = {}) => h('input', { type: 'text', dir: 'auto', ...attributes });

export const textarea = (attributes: Props = {}) => h('textarea', { rows: 4, dir: 'auto', ...attributes });

export const select = (
  options: { value: string; label?: Child }[],
  value?: string,
  attributes: Props = {},
): HTMLSelectElement =>
  h(
    'select',
    { value, ...attributes },
    options.map(({ value: of, label = of }) => element('option', { value: of }, label)),
  );

/** A switch. If the switch isn't in a `field`, screen readers need `name`. */
export function toggle(on: boolean, onChange?: (on: boolean) => unknown, name?: string): HTMLElement {
  const made = makeToggle(on);
  made.box.onchange = () => void onChange?.(made.box.checked);
  if (name) made.box.ariaLabel = name;
  return made.toggle;
}

/** A message in place of a view or within it: that there is nothing yet, or that something loads, worked or failed. */
export const note = (text: Child, kind: '' | 'error' | 'ok' | 'warn' = '') =>
  element('p.empty', { role: kind === 'error' ? 'alert' : 'status', class: kind && `ck-${kind}` }, text);

/** `fallback`, such as "Couldn't load your files.", is for a failure that names no reason. */
export function errorNote(failure: unknown, retry?: () => unknown, fallback?: string): HTMLElement {
  return element(
    '.fail-note',
    note(errorText(failure, fallback), 'error'),
    retry && busyButton('ghost', () => t('request_retry'), retry),
  );
}
