// Tells which answers still count, since they may come late and in another order than they were asked for. For each
// thing that the answers change, make one function: `const begin = newest()` or `const begin = readsInOrder()`. Call it
// before each request: `const isWanted = begin()`. When the answer is there, ask `isWanted()`.

/**
 * Only the answer to the newest request counts. Use this if each request is about something else, as in a search. After
 * a change, call `begin()` without a request: answers that are still on their way don't contain the change. In a
 * screen, use `ctx.newest()` instead.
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
 * shown; after a failure, ask with `shows: false`. After a change, call `begin()()`: answers to earlier requests then
 * no longer count.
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
