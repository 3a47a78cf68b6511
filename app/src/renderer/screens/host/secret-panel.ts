// A key or a secret that the platform tells only once. Once shown, it lives in these nodes alone and goes with them. One that
// comes after its screen was left waits in the window for the next visit: nobody can ask for it again.
import { button } from '../../shared/element.ts';
import { fill, h } from '../../shared/h.ts';
import type { ScreenContext } from './context.ts';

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

/** Between the visits of one panel: the one that is open now, or else what came meanwhile. */
interface Late {
  show?(secret: string): void;
  secret?: string;
}

/** Hidden until `show`, which takes the focus to "Copy". */
export function secretPanel(ctx: ScreenContext, words: SecretPanel) {
  const { name = '', title, hint, dismiss, copyButton, onDismiss } = words;
  const late = ctx.begun<Late>(`late secret ${name}`, {});
  const node = h('section.ns-secret.ns-card.ns-stack', { ariaLabel: title, hidden: true });

  const hide = () => void (fill(node).hidden = true);
  function close() {
    hide();
    onDismiss?.();
  }

  function show(secret: string) {
    if (ctx.signal.aborted) {
      if (late.show) late.show(secret);
      else late.secret = secret;
      return;
    }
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

  late.show = show;
  ctx.onLeave(() => late.show === show && delete late.show);
  // once it stands in the page
  ctx.later(0, () => {
    const { secret } = late;
    delete late.secret;
    if (secret) show(secret);
  });
  return { node, show, hide };
}
