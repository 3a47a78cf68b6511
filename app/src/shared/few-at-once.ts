/**
 * Runs `work` for all items, at most `count` at a time: the main process has only four threads for files, and a page
 * freezes while it starts many requests. After a failure no further item is started, and the call fails once the
 * running ones have ended.
 */
export async function fewAtOnce<Item>(count: number, items: Iterable<Item>, work: (item: Item) => unknown) {
  const left = items[Symbol.iterator]();
  let hasFailed = false;
  async function goOn() {
    for (let next = left.next(); !next.done && !hasFailed; next = left.next()) {
      try {
        await work(next.value);
      } catch (failure) {
        hasFailed = true;
        throw failure;
      }
    }
  }
  const ends = await Promise.allSettled(Array.from({ length: count }, goOn));
  for (const end of ends) if (end.status === 'rejected') throw end.reason;
}

/** Like `fewAtOnce`, but returns the results in the order of the items. */
export async function mapFewAtOnce<Item, Result>(
  count: number,
  items: Item[],
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  await fewAtOnce(count, items.entries(), async ([at, item]) => (results[at] = await work(item)));
  return results;
}
