// Tells which answers still count, since they may come late and in another order than they were asked for. Make one
// `begin` for each thing that the answers change, and call it before each request: `const isWanted = begin()`. When the
// answer is there, ask `isWanted()`.

/**
 * Only the answer to the newest request counts, as when each request is about something else. Call `begin()` without a
 * request after a change: answers that are still on their way don't know of it. Screens have `ctx.newest()`.
 */
export function newest(): () => () => boolean {
  let begun = 0;
  return () => {
    const own = ++begun;
    return () => own === begun;
  };
}

/**
 * Each answer counts unless a newer one was already shown. Use this for a list that is read again and again: if each
 * answer came only after the next request, `newest` would never let any be shown. `isWanted()` notes that the answer is
 * shown; after a failure, ask with `shows: false`. After a change, `begin()()` ends the older reads.
 */
export function readsInOrder(): () => (how?: { shows: boolean }) => boolean {
  let begun = 0;
  let shown = 0;
  return () => {
    const own = ++begun;
    return ({ shows } = { shows: true }) => {
      if (own < shown) return false;
      if (shows) shown = own;
      return true;
    };
  };
}
