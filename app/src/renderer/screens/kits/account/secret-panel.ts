// A key or a secret that the platform tells only once. It lives in these nodes alone, and goes with them.
import { button } from '../../../shared/element.ts';
import { fill, h, type ScreenContext } from '../../host/index.ts';
import { copyButton } from './clipboard.ts';

interface SecretPanel {
  title: string;
  /** That it won't be shown again. */
  hint: string;
  dismiss: string;
  /** Gives the focus its next place. */
  onDismiss?(): void;
}

/** Hidden until `show`, which takes the focus to "Copy". */
export function secretPanel(ctx: ScreenContext, { onDismiss, ...words }: SecretPanel) {
  const node = h('section.acc-secret.ns-card.ns-stack', { ariaLabel: words.title, hidden: true });

  function dismiss() {
    fill(node).hidden = true;
    onDismiss?.();
  }

  function show(secret: string) {
    const copy = copyButton(ctx, secret, 'primary');
    fill(
      node,
      h('div', h('h2', words.title), h('p.muted', words.hint)),
      h('code.ns-code', { dir: 'ltr' }, secret),
      h('.ns-row.ns-end', button('', words.dismiss, dismiss), copy),
    ).hidden = false;
    copy.focus();
    node.scrollIntoView({ block: 'nearest' });
  }

  return { node, show };
}
