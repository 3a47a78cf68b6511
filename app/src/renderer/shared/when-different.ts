const signatureOf = (facts: unknown) => JSON.stringify(facts ?? null);

/**
 * Returns a function that runs `draw` only if `facts` have changed since its last call. They must include all that
 * `draw` uses, also the owner's choices. For content already drawn, pass its facts as `first`.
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
