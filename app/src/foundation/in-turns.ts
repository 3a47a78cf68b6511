import { setImmediate as nextTurn } from 'node:timers/promises';

/** How many items are worked on before other work may run. */
const IN_A_TURN = 1000;

/** Runs quick work for thousands of items. The windows react meanwhile. */
export async function inTurns<Item>(items: Iterable<Item>, work: (item: Item) => void) {
  let count = 0;
  for (const item of items) {
    work(item);
    if (++count % IN_A_TURN === 0) await nextTurn();
  }
}
