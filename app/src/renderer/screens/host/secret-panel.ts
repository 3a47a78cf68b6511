// Keys and secrets that the platform tells only once. They are made by an `openOrder`, which keeps what comes after its screen
// was left. Until the owner has copied or dismissed one, it waits in the window's memory for the next visit: the screen is
// also built anew when it is chosen again while it is open.
import { button } from '../../shared/element.ts';
import { h } from '../../shared/h.ts';
import { readOut } from '../../shared/read-out.ts';
import { joined } from '../../words/figures.ts';
import type { ScreenContext } from './context.ts';

interface SecretPanel {
  /** Where a screen has several. */
  key?: string;
  title: string;
  /** That it won't be shown again, unless the title says so. */
  hint?: string;
  dismiss: string;
  copyButton(secret: string, onCopied: () => void): HTMLButtonElement;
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
export function secretPanel(
  ctx: ScreenContext,
  { key = '', title, hint, dismiss, copyButton, onDismiss }: SecretPanel,
) {
  const node = h('.ns-stack', { hidden: true });
  const uncopied = ctx.begun(`uncopied ${key}`, new Map<string, Shown>());
  const cards = new Map<string, HTMLElement>();

  function drop(secret: string) {
    cards.get(secret)?.remove();
    cards.delete(secret);
    uncopied.delete(secret);
    node.hidden = !cards.size;
  }

  function show(secret: string, about: Shown) {
    const { name, of = '' } = about;
    for (const [other, card] of cards) if (of && card.dataset.of === of) drop(other);
    const isCopied = () => void uncopied.delete(secret);
    const copy = copyButton(secret, isCopied);
    const close = () => {
      drop(secret);
      onDismiss?.();
    };
    const card = h(
      'article.ns-secret.ns-card.ns-stack',
      { ariaLabel: joined(title, name), dataset: { of }, oncopy: isCopied },
      h('div', h('h2', title), !!name && h('p', h('bdi', name)), hint && h('p.muted', hint)),
      h('code.ns-code', { dir: 'ltr' }, secret),
      h('.ns-row.ns-end', button('', dismiss, close), copy),
    );
    uncopied.set(secret, about);
    cards.set(secret, card);
    node.prepend(card);
    node.hidden = false;
    leadTo(copy, joined(title, name));
    card.scrollIntoView({ block: 'nearest' });
  }

  // once the screen stands in the page
  ctx.later(0, () => {
    for (const [secret, about] of [...uncopied]) if (!cards.has(secret)) show(secret, about);
  });
  return { node, show };
}
