/** Works through a list, `width` items at a time. `mayGoOn` is asked before each further item. */
export async function workThrough<Item>(
  items: readonly Item[],
  width: number,
  mayGoOn: () => boolean,
  work: (item: Item) => Promise<unknown>,
) {
  let next = 0;
  async function worker() {
    while (next < items.length && mayGoOn()) await work(items[next++]!);
  }
  await Promise.all(Array.from({ length: Math.min(width, items.length) }, worker));
}
