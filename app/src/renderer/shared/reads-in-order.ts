/**
 * For a list that may be read again before its last read was answered. Each read calls the returned function when it
 * begins, and what this returns when the answer is there: false if the answer to a later read has been taken already.
 */
export function readsInOrder(): () => () => boolean {
  let begun = 0;
  let taken = 0;
  return () => {
    const own = ++begun;
    return () => {
      if (own < taken) return false;
      taken = own;
      return true;
    };
  };
}
