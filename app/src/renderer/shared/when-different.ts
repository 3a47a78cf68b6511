const signatureOf = (facts: unknown) => JSON.stringify(facts ?? null);

/**
 * The answer runs `draw` unless the facts are those of its last call. They name everything that `draw` reads, also what
 * the owner has chosen: what they leave out stays as it was. What stands already may be given as `first`.
 */
export function whenDifferent(...first: [facts?: unknown]) {
  let drawn = first.length ? signatureOf(first[0]) : undefined;
  return (facts: unknown, draw: () => void) => {
    const signature = signatureOf(facts);
    if (signature === drawn) return;
    drawn = signature;
    draw();
  };
}
