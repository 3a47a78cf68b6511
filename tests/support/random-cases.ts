/**
 * Tries random cases and shortens those that fail. Set RANDOM_WORK to "1000" to try that many, or to "5000 1000" to begin
 * with case 5000.
 */
import { makePlace } from './work-place.ts';

const FEW = 16;
const AT_ONCE = 8;

export type Pick = <Item>(all: readonly Item[]) => Item;

interface Tried {
  /** What happened, step by step. */
  story: string[];
  faults: string[];
}

interface RandomWork<Case> {
  /** Cases that once showed a fault. They are tried each time. */
  known: Case[];
  make(pick: Pick): Case;
  /** Plays a case in a new folder below `home`. */
  tryOut(one: Case, home: string): Promise<Tried>;
  /** Simpler cases that may show the same fault. */
  simpler(failing: Case): Case[];
  /** A short text for a case, as `known` is written. */
  lineOf(one: Case): string;
  /** How many cases are played at the same time. */
  atOnce?: number;
  /** How many random cases are tried each time. */
  few?: number;
}

/** Returns a text with each failing case, as short as possible; empty if all went well. */
export async function failuresOf<Case>(work: RandomWork<Case>): Promise<string> {
  const numbers = (process.env['RANDOM_WORK'] ?? '').split(' ').filter(Boolean).map(Number);
  const [count = work.few ?? FEW, first = 1] = numbers.reverse();
  const random = Array.from({ length: count }, (_, index) => work.make(pickerFor(first + index)));
  const cases = [...work.known, ...random];
  const failures: string[] = [];
  while (cases.length) {
    const home = (await makePlace()).computer.at('');
    const some = cases.splice(0, work.atOnce ?? AT_ONCE);
    const tried = await Promise.all(some.map((one) => work.tryOut(one, home)));
    for (const [index, { faults }] of tried.entries()) {
      if (!faults[0]) continue;
      const failing = await shortest(work, some[index]!, faults[0], home);
      const { story } = await work.tryOut(failing, home);
      failures.push([`${faults[0]}: ${work.lineOf(failing)}`, ...story].join('\n  '));
    }
  }
  return failures.join('\n');
}

/** Chooses at random, but always the same for one number. */
function pickerFor(seed: number): Pick {
  let state = seed * 2654435761;
  return (all) => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return all[((mixed ^ (mixed >>> 14)) >>> 0) % all.length]!;
  };
}

async function shortest<Case>(
  work: RandomWork<Case>,
  failing: Case,
  fault: string,
  home: string,
): Promise<Case> {
  for (const one of work.simpler(failing)) {
    const { faults } = await work.tryOut(one, home);
    if (faults.includes(fault)) return shortest(work, one, fault, home);
  }
  return failing;
}
