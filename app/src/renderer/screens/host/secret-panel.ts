// Keys and secrets that the platform tells only once. Request them with `openOrder` (`open-order.ts`), so that none is
// created twice. A secret stays in the window's memory until the owner has copied or dismissed it, even if the screen
// is left. Closing the window asks first.
import { toast } from '../../controls/toast.ts';
import { button } from '../../shared/element.ts';
import { h } from '../../shared/h.ts';
import { readOut } from '../../shared/read-out.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../../shared/unsaved-work.ts';
import { joined } from '../../words/figures.ts';
import { t } from '../../words/lookup.ts';
import type { ScreenContext } from './context.ts';
import { copyButton } from './copy-button.ts';

interface SecretPanel {
  /** Distinguishes this panel from other panels on the same screen. */
  key?: string;
  title: string;
  /** A sentence that says that the secret won't be shown again. Not needed if the title says so. */
  hint?: string;
  /** The label of the dismissing button; "Close" by default. */
  dismiss?: string;
  /** Replaces the usual copy button, where copying changes more than the button's label. */
  copyButton?(secret: string, onCopied: () => void): HTMLButtonElement;
  /** Called when a secret was dismissed, to focus another control. */
  onDismiss?(): void;
}

interface Shown {
  /** The name of the thing that the secret belongs to, such as a webhook. Can be empty. */
  name: string;
  /** The id of the thing that the secret belongs to. A new secret for the same thing replaces the older one. */
  of?: string;
}

type Show = (secret: string, about: Shown) => void;

interface Uncopied {
  waiting: Map<string, { about: Shown; work: UnsavedWork }>;
  /** Shows a secret in the open view. Missing while no view is open. */
  show?: Show;
}

/** Focuses a control that appears late. If the owner may be typing in a field, the words are read out instead. */
function focusOrReadOut(control: HTMLElement, words: string) {
  const { activeElement } = document;
  const isInField = activeElement?.matches('input, textarea, select') && activeElement.checkVisibility();
  if (isInField) readOut(words);
  else control.focus();
}

const withoutBreaks = (text: string) => text.replace(/\s+/g, '');

/** Runs `make`, which creates a secret. Until `make` is done, closing the window asks the owner first. */
export async function guardNewSecret<Answer>(
  { title }: Pick<ScreenContext, 'title'>,
  make: () => Promise<Answer>,
): Promise<Answer> {
  const work: UnsavedWork = { name: title, outlivesScreens: true, kind: 'coming' };
  holdWork(work);
  try {
    return await make();
  } finally {
    releaseWork(work);
  }
}

/** Holds secrets until they are copied, for `secretPanel` and other views. `show` is called for each held secret. */
export function uncopiedSecrets(ctx: ScreenContext, key: string, show: Show) {
  const held = ctx.begun<Uncopied>(`uncopied ${key}`, { waiting: new Map() });
  const { waiting } = held;
  held.show = show;
  ctx.onLeave(() => held.show === show && delete held.show);
  // waits until the window has put the screen's nodes into the page
  ctx.later(0, () => {
    for (const [secret, { about }] of [...waiting]) show(secret, about);
  });

  /** Forgets a secret, which the owner has copied or dismissed. */
  function release(secret: string) {
    const one = waiting.get(secret);
    if (one) releaseWork(one.work);
    waiting.delete(secret);
  }

  return {
    release,
    /** Call this when the owner copies selected text. If all of the secret is selected, it counts as copied. */
    releaseSelected(secret: string) {
      if (withoutBreaks(String(getSelection())).includes(withoutBreaks(secret))) release(secret);
    },
    /** Adds a new secret, also after the screen was left: the next visit then shows the secret. */
    add(secret: string, about: Shown) {
      for (const [other, { about: earlier }] of waiting)
        if (about.of && about.of === earlier.of) release(other);
      const work: UnsavedWork = {
        name: () => joined(ctx.title(), about.name),
        outlivesScreens: true,
        kind: 'uncopied',
      };
      waiting.set(secret, { about, work });
      holdWork(work);
      held.show?.(secret, about);
    },
  };
}

/** A panel for secrets, hidden until `show` adds one and focuses its "Copy". Each stays until it is dismissed. */
export function secretPanel(
  ctx: ScreenContext,
  { key = '', title, hint, dismiss = t('close'), copyButton = copying(ctx), onDismiss }: SecretPanel,
) {
  const node = h('.ns-stack', { hidden: true });
  const cards = new Map<string, HTMLElement>();
  const uncopied = uncopiedSecrets(ctx, key, draw);

  function drop(secret: string) {
    cards.get(secret)?.remove();
    cards.delete(secret);
    uncopied.release(secret);
    node.hidden = !cards.size;
  }

  function draw(secret: string, { name, of = '' }: Shown) {
    if (cards.has(secret)) return;
    for (const [other, card] of cards) if (of && card.dataset.of === of) drop(other);
    const copy = copyButton(secret, () => uncopied.release(secret));
    const close = () => {
      drop(secret);
      onDismiss?.();
    };
    const card = h(
      'article.ns-secret.ns-card.ns-stack',
      { ariaLabel: joined(title, name), dataset: { of }, oncopy: () => uncopied.releaseSelected(secret) },
      h('div', h('h2', title), !!name && h('p', h('bdi', name)), hint && h('p.muted', hint)),
      h('code.ns-code', { dir: 'ltr' }, secret),
      h('.ns-row.ns-end', button('', dismiss, close), copy),
    );
    cards.set(secret, card);
    node.prepend(card);
    node.hidden = false;
    focusOrReadOut(copy, joined(title, name));
    card.scrollIntoView({ block: 'nearest' });
  }

  return { node, show: uncopied.add };
}

function copying(ctx: ScreenContext) {
  const onFailed = (made: HTMLButtonElement) => {
    getSelection()?.selectAllChildren(made.closest('.ns-secret')!.querySelector('code')!);
    toast(t('diag_copy_failed'), 'error');
  };
  return (secret: string, onCopied: () => void) =>
    copyButton(ctx, secret, { look: 'primary', onCopied, onFailed });
}
