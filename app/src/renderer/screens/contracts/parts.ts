// The small pieces that all views of the contracts screen are built of.
import { badge, waitingNote } from '../host/index.ts';
import { button, h, input, note, type Child } from '../kits/making/index.ts';
import { errorWords } from './errors.ts';
import type { ShellState } from './shell-state.ts';
import { badgeTone, statusLabel } from './code-names.ts';
import { t } from './words.ts';

/** A view in the screen's body. It is built once; `update` then shows the current state. */
export interface View {
  node: HTMLElement;
  update?(): void;
  leave?(): void;
}

export const muted = (...text: Child[]) => h('p.muted', text);

export const stateBadge = (status: string) => badge(statusLabel(status), badgeTone(status));

export function errNote(failure: unknown, retry?: () => unknown): HTMLElement {
  return h(
    '.fail-note',
    note(errorWords(failure), 'error'),
    retry && button(t('Retry'), retry, { kind: 'ghost', small: true }),
  );
}

export const loading = () => waitingNote(t('Loading…'));

interface SectionOptions {
  open?: boolean;
  onToggle?(open: boolean): void;
}

/** A section that folds. `load` fills it once, when it is first opened. */
export function section(
  title: Child,
  load: (body: HTMLElement) => unknown,
  { open = false, onToggle }: SectionOptions = {},
): HTMLDetailsElement {
  const body = h('.ct-section-body.ns-stack');
  let isLoaded = false;

  async function fillOnce() {
    if (isLoaded) return;
    isLoaded = true;
    try {
      await load(body);
    } catch (failure) {
      body.replaceChildren(
        errNote(failure, () => {
          isLoaded = false;
          body.replaceChildren();
          return fillOnce();
        }),
      );
    }
  }
  const node = h(
    'details.ct-section',
    {
      open,
      ontoggle() {
        if (node.open) void fillOnce();
        onToggle?.(node.open);
      },
    },
    h('summary', title),
    body,
  );
  if (open) void fillOnce();
  return node;
}

export function check(
  checked: boolean,
  label: Child,
  onChange: (checked: boolean) => unknown,
  attributes: object = {},
): HTMLLabelElement {
  const box = h('input', { type: 'checkbox', checked, ...attributes });
  box.onchange = () => void onChange(box.checked);
  return h('label.ck-check', box, h('span', label));
}

export function dateInput(value: string, onChange: (value: string) => unknown, attributes: object = {}) {
  const box = input({ type: 'date', value, dir: null, ...attributes });
  box.onchange = () => void onChange(box.value);
  return box;
}

/** `min` and `max` are only attributes of the box: `onChange` gets whatever number is typed, and 0 for an empty box. */
export function numberInput(
  value: number,
  min: number,
  max: number,
  onChange: (value: number) => unknown,
  attributes: object = {},
) {
  const box = input({ type: 'number', value: String(value), min, max, dir: 'ltr', ...attributes });
  box.oninput = () => void onChange(Number(box.value));
  return box;
}

export function textInput(value: string, onInput: (value: string) => unknown, attributes: object = {}) {
  const box = input({ value, ...attributes });
  box.oninput = () => void onInput(box.value);
  return box;
}

export function setUnlessFocused(
  box: HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement,
  value: string,
) {
  if (document.activeElement !== box && box.value !== value) box.value = value;
}

/** Calls `run` once the owner has stopped typing for `ms`. */
export function afterTyping(
  later: (ms: number, run: () => unknown) => () => void,
  ms: number,
  run: () => unknown,
) {
  let cancel = () => {};
  return () => {
    cancel();
    cancel = later(ms, run);
  };
}

/** A section that stays open or closed as the owner left it, even if its view is built again. */
export const keptSection = (
  { folds }: ShellState,
  key: string,
  title: Child,
  load: (body: HTMLElement) => unknown,
) => section(title, load, { open: folds.get(key), onToggle: (isOpen) => void folds.set(key, isOpen) });
