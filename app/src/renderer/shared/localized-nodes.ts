// Texts that follow the app's language. Each binding remembers what it has written, so that a change of language
// doesn't restore text that other code has replaced.

export type LocalizedProperty = 'textContent' | 'placeholder' | 'ariaLabel' | 'title' | 'alt' | 'tip';

interface Binding {
  render: () => string;
  written: Text | string;
}

const localizedNodes = new WeakMap<Element, Map<LocalizedProperty, Binding>>();

/** Writes the text of `render`, now and after each change of language. "tip" is the text of our own tooltip. */
export function localize<Node extends HTMLElement>(
  node: Node,
  render: () => string,
  property: LocalizedProperty = 'textContent',
): Node {
  let written: Text | string = render();
  if (property === 'textContent') {
    written = new Text(written);
    node.replaceChildren(written);
  } else {
    write(node, property, written);
  }
  const bindings = localizedNodes.get(node) ?? new Map<LocalizedProperty, Binding>();
  localizedNodes.set(node, bindings.set(property, { render, written }));
  node.dataset.localized = '';
  return node;
}

/** Sets the tooltip and the accessible name of a control without text. */
export function nameControl<Node extends HTMLElement>(node: Node, name: () => string): Node {
  return localize(localize(node, name, 'tip'), name, 'ariaLabel');
}

/** Sets the placeholder and the accessible name of a text field without a label. */
export function nameField<Node extends HTMLElement>(field: Node, name: () => string): Node {
  return localize(localize(field, name, 'placeholder'), name, 'ariaLabel');
}

/** Whether `localize` keeps this property up to date. A text that other code has replaced doesn't count. */
export function isLocalized(node: HTMLElement, property: LocalizedProperty): boolean {
  const binding = localizedNodes.get(node)?.get(property);
  return binding !== undefined && (property !== 'textContent' || isUntouched(node, property, binding));
}

export function refreshLocalizedNodes() {
  for (const node of document.querySelectorAll<HTMLElement>('[data-localized]')) {
    for (const [property, binding] of localizedNodes.get(node) ?? []) {
      if (!isUntouched(node, property, binding)) continue;
      const text = binding.render();
      if (binding.written instanceof Text) {
        binding.written.data = text;
      } else {
        write(node, property, text);
        binding.written = text;
      }
    }
  }
}

function isUntouched(node: HTMLElement, property: LocalizedProperty, { written }: Binding) {
  return written instanceof Text ? written.parentNode === node : read(node, property) === written;
}

type Properties = Record<Exclude<LocalizedProperty, 'tip'>, string>;

function read(node: HTMLElement, property: LocalizedProperty) {
  return property === 'tip' ? node.dataset.tip : (node as unknown as Properties)[property];
}

function write(node: HTMLElement, property: LocalizedProperty, text: string) {
  if (property === 'tip') node.dataset.tip = text;
  else (node as unknown as Properties)[property] = text;
}
