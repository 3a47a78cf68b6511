// Keys and secrets that the platform tells only once. They are made by an `openOrder`, which keeps what comes after its screen
// was left. Until the owner has copied or dismissed one, it waits in the window's memory for the next visit, and the window's
// end asks about it: the screen is also built anew when it is chosen again while it is open.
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
  /** Where a screen has several. */
  key?: string;
  title: string;
  /** That it won't be shown again, unless the title says so. */
  hint?: string;
  /** "Close" where nothing else is given. */
  dismiss?: string;
  /** Where more than a word changes with it. */
  copyButton?(secret: string, onCopied: () => void): HTMLButtonElement;
  /** Gives the focus its next place. */
  onDismiss?(): void;
}

interface Shown {
  /** What the secret is for, in the owner's words. */
  name: string;
  /** Whose earlier secret no longer holds, so that this one takes its place. */
  of?: string;
}

type Show = (secret: string, about: Shown) => void;

interface Uncopied {
  waiting: Map<string, { about: Shown; work: UnsavedWork }>;
  /** Where they are shown now. */
  show?: Show;
}

/** For what comes late: it takes the focus, but not from a field that the owner may be typing in. */
export function leadTo(control: HTMLElement, words: string) {
  const { activeElement } = document;
  const isInField = activeElement?.matches('input, textarea, select') && activeElement.checkVisibility();
  if (isInField) readOut(words);
  else control.focus();
}

const withoutBreaks = (text: string) => text.replace(/\s+/g, '');

/** Makes a secret without an `openOrder`. The window's end asks about it from then on. */
export async function whileMade<Answer>(
  { title }: Pick<ScreenContext, 'title'>,
  make: () => Promise<Answer>,
): Promise<Answer> {
  const work: UnsavedWork = { name: title, waits: true, kind: 'coming' };
  holdWork(work);
  try {
    return await make();
  } finally {
    releaseWork(work);
  }
}

/** What lies below `secretPanel`, for a view that shows them in its own way. Those that wait are shown to it at once. */
export function uncopiedSecrets(ctx: ScreenContext, key: string, show: Show) {
  const held = ctx.begun<Uncopied>(`uncopied ${key}`, { waiting: new Map() });
  const { waiting } = held;
  held.show = show;
  ctx.onLeave(() => held.show === show && delete held.show);
  // once the screen stands in the page
  ctx.later(0, () => {
    for (const [secret, { about }] of [...waiting]) show(secret, about);
  });

  /** The owner has it, or wants it no more. */
  function release(secret: string) {
    const one = waiting.get(secret);
    if (one) releaseWork(one.work);
    waiting.delete(secret);
  }

  return {
    release,
    /** For the box that shows it: the owner may select the text and copy that. Ctrl+C alone, or on a part of it, does nothing. */
    releaseSelected(secret: string) {
      if (withoutBreaks(String(getSelection())).includes(withoutBreaks(secret))) release(secret);
    },
    /** Also after the leave: the next visit then shows it. */
    add(secret: string, about: Shown) {
      for (const [other, { about: earlier }] of waiting)
        if (about.of && about.of === earlier.of) release(other);
      const work: UnsavedWork = {
        name: () => joined(ctx.title(), about.name),
        waits: true,
        kind: 'uncopied',
      };
      waiting.set(secret, { about, work });
      holdWork(work);
      held.show?.(secret, about);
    },
  };
}

/** Hidden until `show`, which leads to "Copy". A secret stays beside a later one until it is dismissed. */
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
    leadTo(copy, joined(title, name));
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
