/** The answer runs `draw` unless the facts are those of its last call. */
export function whenDifferent() {
  let drawn: string | undefined;
  return (facts: unknown, draw: () => void) => {
    const signature = JSON.stringify(facts ?? null);
    if (signature === drawn) return;
    drawn = signature;
    draw();
  };
}
