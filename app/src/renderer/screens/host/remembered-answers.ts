// Remembers the last answer of a read, by owner and business, to show while the fresh one is loading. Only for showing:
// a change that replaces a whole record, or costs money, has to wait for the fresh answer.
import { whenIdle } from '../../shared/when-idle.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../../shared/unsaved-work.ts';
import type { ScreenOpening } from './screen.ts';
import { dropAnswer, ONE_ANSWER, storeAnswer, storedAnswer } from './stored-answers.ts';

export interface Keeping {
  /** Set for an answer that is never written to the disk, so that it is gone when the window closes. */
  memoryOnly?: boolean;
}

/** How many characters of answers are kept in memory. Those unused for longest are dropped. */
const ALL_IN_MEMORY = 10_000_000;

const memory = new Map<string, unknown>();
const answers = new Map<string, { answer: unknown; size: number }>();
const works = new Map<string, UnsavedWork>();

function holdAnswer(at: string, answer: unknown, size: number) {
  answers.delete(at);
  answers.set(at, { answer, size });
  let all = [...answers.values()].reduce((sum, other) => sum + other.size, 0);
  for (const [oldest, { size }] of answers) {
    if (all <= ALL_IN_MEMORY) return;
    answers.delete(oldest);
    all -= size;
  }
}

function recordAt<Value extends object>(at: string, first: Value): Value {
  const value = (memory.get(at) as Value | undefined) ?? first;
  memory.set(at, value);
  return value;
}

/** A low estimate of the value's length as JSON. Writing the JSON of thousands of records would freeze the page. */
function leastLength(value: unknown): number {
  if (typeof value === 'string') return value.length;
  let sum = 1;
  if (Array.isArray(value)) for (const one of value) sum += leastLength(one);
  else if (value && typeof value === 'object')
    for (const name in value) sum += leastLength(value[name as keyof typeof value]);
  return sum;
}

type Whose = Pick<ScreenOpening, 'owner' | 'business' | 'name'>;

export function rememberedAnswers({ owner, business, name }: Whose, signal: AbortSignal) {
  const cacheKey = (key: string, of = business, screen: string = name) => [owner, of, screen, key].join('|');
  /** For each key, the one load whose answer is still wanted. */
  const wanted = new Map<string, object>();

  /**
   * Paints the remembered answer, if any, then loads and paints again. `load` returns plain JSON, never a secret. An
   * answer that comes after the screen was left, after a newer load or after `forget` is dropped.
   */
  async function cached<Answer>(
    key: string,
    load: () => Promise<Answer>,
    paint: (answer: Answer, remembered: boolean) => void,
    { memoryOnly }: Keeping = {},
  ): Promise<Answer> {
    const at = cacheKey(key);
    const remembered = answers.get(at)?.answer ?? storedAnswer(at);
    try {
      if (remembered !== undefined) paint(remembered as Answer, true);
    } catch (failure) {
      console.warn('A remembered answer was not painted', failure); // perhaps an older version of the app stored it
    }

    const own = {};
    wanted.set(key, own);
    const fresh = await load();
    if (signal.aborted || wanted.get(key) !== own) return fresh;
    holdAnswer(at, fresh, 0);
    paint(fresh, false);
    // writing a long answer as JSON takes a moment, so it waits until the page is idle
    whenIdle(() => {
      if (answers.get(at)?.answer !== fresh) return;
      const size = leastLength(fresh);
      holdAnswer(at, fresh, size);
      if (memoryOnly || signal.aborted) return;
      storeAnswer(at, size < ONE_ANSWER ? (JSON.stringify(fresh) ?? '') : '');
    });
    return fresh;
  }

  /** Call this after a change, so that the next load doesn't paint the outdated answer first. */
  function forget(key: string) {
    wanted.delete(key);
    memory.delete(cacheKey(key));
    answers.delete(cacheKey(key));
    dropAnswer(cacheKey(key));
  }

  return {
    cached,
    forget,
    /** What `keep` or `cached` last held under the key, since the window was opened. */
    kept: <Value>(key: string) =>
      (memory.get(cacheKey(key)) ?? answers.get(cacheKey(key))?.answer) as Value | undefined,
    /** Keeps a value until the window closes, such as work that the owner has begun. Never written to the disk. */
    keep: (key: string, value: unknown) => void memory.set(cacheKey(key), value),
    /** Returns the same record whenever the owner opens this screen, until the window closes. It begins as `first`. */
    begun: <Value extends object>(key: string, first: Value) => recordAt(cacheKey(key), first),
    /** Like `begun`, but shared by all businesses of the account. */
    begunForAll: <Value extends object>(key: string, first: Value) => recordAt(cacheKey(key, ''), first),
    /** Like `begun`, but shared by all businesses and screens. */
    begunAnywhere: <Value extends object>(key: string, first: Value) =>
      recordAt(cacheKey(key, '', ''), first),
    /** While `isUnsaved`, what is kept under the key exists nowhere else, so closing the window asks about it. */
    asksAbout(key: string, name: () => string, isUnsaved: boolean) {
      const at = cacheKey(key);
      const work = works.get(at) ?? { name, outlivesScreens: true };
      works.set(at, work);
      if (isUnsaved) holdWork(work);
      else releaseWork(work);
    },
  };
}
