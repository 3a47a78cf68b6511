// Keys and secrets that the platform tells only once. Once shown, each lives in its card alone and goes with it. They are made
// by an `openOrder`, which keeps what comes after its screen was left.
import { button } from '../../shared/element.ts';
import { h } from '../../shared/h.ts';
import { readOut } from '../../shared/read-out.ts';
import { joined } from '../../words/figures.ts';

interface SecretPanel {
  title: string;
  /** That it won't be shown again, unless the title says so. */
  hint?: string;
  dismiss: string;
  copyButton(secret: string): HTMLButtonElement;
  /** Gives the focus its next place. */
  onDismiss?(): void;
}

interface Shown {
  /** What the secret is for, in the owner's words. */
  name: string;
  /** Whose earlier secret no longer holds, so that this one takes its place. */
  of?: string;
}

/** For what comes late: it takes the focus, but not from a field that the owner may be typing in. */
export function leadTo(control: HTMLElement, words: string) {
  const { activeElement } = document;
  const isInField = activeElement?.matches('input, textarea, select') && activeElement.checkVisibility();
  if (isInField) readOut(words);
  else control.focus();
}

/** Hidden until `show`, which leads to "Copy". A secret stays beside a later one until it is dismissed. */
export function secretPanel({ title, hint, dismiss, copyButton, onDismiss }: SecretPanel) {
  const node = h('.ns-stack', { hidden: true });

  function drop(card: Element) {
    card.remove();
    node.hidden = !node.firstChild;
  }

  function show(secret: string, { name, of = '' }: Shown) {
    for (const card of [...node.children] as HTMLElement[]) if (of && card.dataset.of === of) drop(card);
    const copy = copyButton(secret);
    const card = h(
      'article.ns-secret.ns-card.ns-stack',
      { ariaLabel: joined(title, name), dataset: { of } },
      h('div', h('h2', title), !!name && h('p', h('bdi', name)), hint && h('p.muted', hint)),
      h('code.ns-code', { dir: 'ltr' }, secret),
      h('.ns-row.ns-end', button('', dismiss, close), copy),
    );
    function close() {
      drop(card);
      onDismiss?.();
    }
    node.prepend(card);
    node.hidden = false;
    leadTo(copy, joined(title, name));
    card.scrollIntoView({ block: 'nearest' });
  }

  return { node, show };
}
