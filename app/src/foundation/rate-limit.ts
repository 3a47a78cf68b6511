/** A rate limit: returns true at most `most` times in any `withinMs`. Refused calls don't count. */
export function rateLimit(most: number, withinMs: number): () => boolean {
  let given: number[] = [];
  return () => {
    const now = performance.now();
    given = given.filter((time) => now - time < withinMs);
    if (given.length >= most) return false;
    given.push(now);
    return true;
  };
}
