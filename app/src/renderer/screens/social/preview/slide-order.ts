/**
 * The slides of an item in their saved order, without deleted ones. If no order was saved, these are all its versions.
 */
export function slideIds(saved: readonly string[], versions: readonly { id: string }[]): string[] {
  const known = versions.map(({ id }) => id);
  return saved.length ? saved.filter((id) => known.includes(id)) : known;
}

/** Returns the order of the slides after one was moved from position `from` to `to`. */
export function moved(order: readonly string[], from: number, to: number): string[] {
  const next = [...order];
  const [slide] = next.splice(from, 1);
  if (slide !== undefined) next.splice(to, 0, slide);
  return next;
}
