/** Says yes at most `most` times in any `withinMs`. A no doesn't count, and setting the computer's clock changes nothing. */
export function allowance(most: number, withinMs: number): () => boolean {
  let given: number[] = [];
  return () => {
    const now = performance.now();
    given = given.filter((time) => now - time < withinMs);
    if (given.length >= most) return false;
    given.push(now);
    return true;
  };
}
