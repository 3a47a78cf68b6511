/**
 * A few pieces of work at a time. Few, because all at once would hold up everything else: the main process reads and
 * writes files on four threads, and a page stands still while it begins its requests. After a failure no new piece
 * begins, and the call fails once the begun ones have ended.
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

/** The same for their results, in the order of the items. */
export async function mapFewAtOnce<Item, Result>(
  count: number,
  items: Item[],
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  await fewAtOnce(count, items.entries(), async ([at, item]) => (results[at] = await work(item)));
  return results;
}

/** For work that comes one by one: a few pieces go on at a time, and the others wait for their turn. */
export function inTurns(count: number) {
  const waiting: (() => void)[] = [];
  let free = count;
  return async <Result>(work: () => Promise<Result>): Promise<Result> => {
    if (free) free--;
    else await new Promise<void>((turn) => waiting.push(turn));
    try {
      return await work();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else free++;
    }
  };
}
