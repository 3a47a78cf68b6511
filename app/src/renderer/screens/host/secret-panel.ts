// A key or a secret that the platform tells only once. Once shown, it lives in these nodes alone and goes with them. One that
// comes after its screen was left waits in the window for the next visit: nobody can ask for it again.
import { button } from '../../shared/element.ts';
import { fill, h } from '../../shared/h.ts';
import type { ScreenContext } from './context.ts';
import { handOver } from './open-order.ts';

interface SecretPanel {
  /** Tells it from other panels of its screen. */
  name?: string;
  title: string;
  /** That it won't be shown again, unless the title says so. */
  hint?: string;
  dismiss: string;
  copyButton(secret: string): HTMLButtonElement;
  /** Gives the focus its next place. */
  onDismiss?(): void;
}

/** Hidden until `show`, which takes the focus to "Copy". */
export function secretPanel(ctx: ScreenContext, words: SecretPanel) {
  const { name = '', title, hint, dismiss, copyButton, onDismiss } = words;
  const node = h('section.ns-secret.ns-card.ns-stack', { ariaLabel: title, hidden: true });

  const hide = () => void (fill(node).hidden = true);
  function close() {
    hide();
    onDismiss?.();
  }

  function show(secret: string) {
    const copy = copyButton(secret);
    fill(
      node,
      h('div', h('h2', title), hint && h('p.muted', hint)),
      h('code.ns-code', { dir: 'ltr' }, secret),
      h('.ns-row.ns-end', button('', dismiss, close), copy),
    ).hidden = false;
    copy.focus();
    node.scrollIntoView({ block: 'nearest' });
  }

  return { node, show: handOver(ctx, `secret ${name}`, show), hide };
}
