/** Long work is done in turns of some milliseconds, so that other work runs in between and the windows react. */
import { setImmediate as nextTurn } from 'node:timers/promises';

const LONGEST_TURN_MS = 8;

let turnBegan = 0;

/** Does a quick piece of longer work: at once, or in the next turn if this one has lasted long enough. */
export async function inItsTurn<Result>(work: () => Result): Promise<Result> {
  if (performance.now() - turnBegan > LONGEST_TURN_MS) {
    await nextTurn();
    turnBegan = performance.now();
  }
  return work();
}

/** Does quick work for each of thousands of items. */
export async function inTurns<Item>(items: Iterable<Item>, work: (item: Item) => void) {
  for (const item of items) await inItsTurn(() => work(item));
}
