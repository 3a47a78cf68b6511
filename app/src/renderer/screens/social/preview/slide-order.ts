/**
 * The ids of an item's slides in their saved order, without deleted ones. Each slide is stored as a version of the
 * item, so all versions are returned if no order was saved.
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
