/** Options that tell which actions show that the owner has gone on to something else. */
interface Signs {
  /** True if going to another page or window counts as well. */
  inWindow?: boolean;
  /** False if pressing something in this page doesn't count, since the page shows a dialog that can't be left. */
  inPage?: boolean;
  /** Set if only presses in this part of the page count. Text that the app writes there for the owner counts too. */
  within?: HTMLElement;
}

/**
 * Call this when something is requested. Returns a function that tells, only once, whether the owner has pressed
 * nothing in this page since then. Call that function before a late answer moves the focus or opens something: the
 * owner may be writing by then, and the next keys would go there.
 */
export function ownerWaits({ inWindow = false, inPage = true, within }: Signs = {}): () => boolean {
  const over = new AbortController();
  const end = () => over.abort();
  const { signal } = over;
  const hear = ({ target }: Event) => (!within || within.contains(target as Node)) && end();
  const signs = inPage ? ['pointerdown', 'keydown', ...(within ? ['input'] : [])] : [];
  for (const sign of signs) addEventListener(sign, hear, { capture: true, signal });
  // without `capture`, which would also hear when a text box loses the focus
  if (inWindow) addEventListener('blur', end, { signal });
  return () => {
    const isWaiting = !signal.aborted;
    end();
    return isWaiting;
  };
}
