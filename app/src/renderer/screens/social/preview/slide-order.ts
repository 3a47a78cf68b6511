/** The saved order without deleted versions. An item without a saved order has all its versions. */
export function slideIds(saved: readonly string[], versions: readonly { id: string }[]): string[] {
  const known = versions.map(({ id }) => id);
  return saved.length ? saved.filter((id) => known.includes(id)) : known;
}

/** The order with one slide moved to another place. */
export function moved(order: readonly string[], from: number, to: number): string[] {
  const next = [...order];
  const [slide] = next.splice(from, 1);
  if (slide !== undefined) next.splice(to, 0, slide);
  return next;
}
