// The last answer of a read, shown at once while the fresh one is on its way. It belongs to one owner and one business.
// It is for looking: what replaces a whole record, or costs money, waits for the fresh one.
import { whenIdle } from '../../shared/when-idle.ts';
import { holdWork, releaseWork, type UnsavedWork } from '../../shared/unsaved-work.ts';
import type { ScreenOpening } from './screen.ts';
import { dropAnswer, storeAnswer, storedAnswer } from './stored-answers.ts';

export interface Keeping {
  /** It never reaches the disk, and so doesn't outlive the window. */
  memoryOnly?: boolean;
}

/** In characters. Beyond them the longest unused answers go, and are read when they are wanted again. */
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

type Whose = Pick<ScreenOpening, 'owner' | 'business' | 'name'>;

export function rememberedAnswers({ owner, business, name }: Whose, signal: AbortSignal) {
  const cacheKey = (key: string, of = business, screen: string = name) => [owner, of, screen, key].join('|');
  /** Of each key, the one load whose answer is still wanted. */
  const wanted = new Map<string, object>();

  /**
   * Paints the remembered answer, if there is one, then loads and paints again. `load` answers a reader's record: plain
   * JSON, and never a secret. An answer that comes after the leave, a newer load or `forget` is neither kept nor painted.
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
      console.warn('A remembered answer was not painted', failure); // an older version may have stored it
    }

    const own = {};
    wanted.set(key, own);
    const fresh = await load();
    if (signal.aborted || wanted.get(key) !== own) return fresh;
    holdAnswer(at, fresh, 0);
    paint(fresh, false);
    // writing out a long one takes a moment, and nobody waits for that
    whenIdle(() => {
      if (answers.get(at)?.answer !== fresh) return;
      const text = JSON.stringify(fresh) ?? '';
      holdAnswer(at, fresh, text.length);
      if (!memoryOnly && !signal.aborted) storeAnswer(at, text);
    });
    return fresh;
  }

  /** After a change, so that the next load paints nothing outdated first. */
  function forget(key: string) {
    wanted.delete(key);
    memory.delete(cacheKey(key));
    answers.delete(cacheKey(key));
    dropAnswer(cacheKey(key));
  }

  return {
    cached,
    forget,
    /** What `keep` or `cached` last held under the key in this window. */
    kept: <Value>(key: string) =>
      (memory.get(cacheKey(key)) ?? answers.get(cacheKey(key))?.answer) as Value | undefined,
    /** For what the owner has begun, until they come back to it. It never reaches the disk. */
    keep: (key: string, value: unknown) => void memory.set(cacheKey(key), value),
    /** The same for a record that each visit goes on with. The first visit gives it. */
    begun: <Value extends object>(key: string, first: Value) => recordAt(cacheKey(key), first),
    /** The same where it is the account's: each business shows it. */
    begunForAll: <Value extends object>(key: string, first: Value) => recordAt(cacheKey(key, ''), first),
    /** The same where several screens go on with it. */
    begunAnywhere: <Value extends object>(key: string, first: Value) =>
      recordAt(cacheKey(key, '', ''), first),
    /** While it `waits`, what is kept under the key stands nowhere else, and the window's end asks about it by name. */
    asksAbout(key: string, name: () => string, waits: boolean) {
      const at = cacheKey(key);
      const work = works.get(at) ?? { name, waits: true };
      works.set(at, work);
      if (waits) holdWork(work);
      else releaseWork(work);
    },
  };
}
