/**
 * Returns a function that says, once, whether the owner has pressed nothing in this page since. Ask it before a late
 * answer moves the focus or opens something: the owner may be writing by then, and the next keys would go there.
 * `inWindow`: going to another page or window counts as well. `inPage: false`: pressing something in this page doesn't,
 * since it shows a dialog that can't be left.
 */
export function ownerWaits({ inWindow = false, inPage = true } = {}): () => boolean {
  const over = new AbortController();
  const end = () => over.abort();
  const { signal } = over;
  const signs = inPage ? ['pointerdown', 'keydown'] : [];
  for (const sign of signs) addEventListener(sign, end, { capture: true, signal });
  // without `capture`, which would also hear when a text box loses the focus
  if (inWindow) addEventListener('blur', end, { signal });
  return () => {
    const isWaiting = !signal.aborted;
    end();
    return isWaiting;
  };
}
