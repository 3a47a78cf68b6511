/** The list with `item` at its end, or without it: what a checkbox does to a list. */
export function withOrWithout<Item>(items: readonly Item[], item: Item, isIn: boolean): Item[] {
  const others = items.filter((one) => one !== item);
  return isIn ? [...others, item] : others;
}
