// What rows show is read anew at every opening. Until a read has answered, its rows can't be changed.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2Here } from '../../ground/businesses/index.ts';

export type ReadState = { is: 'waiting' | 'known' } | { is: 'failed'; failure: unknown };

export interface Reading<Value> {
  /** The last one known, also while a later read waits or has failed. */
  value(): Value | undefined;
  state(): ReadState;
  onChange(listener: () => void): void;
  /** Never fails: its state tells. The rows stay as they are until the answer. */
  readAgain(): Promise<void>;
  /** For the answer of a write, or an event; it wins over a read that is still under way. */
  take(value: Value): void;
  /** What a write has changed of the known value. */
  merge(changes: Partial<Value>): void;
}

const all: { state(): ReadState; readAgain(): Promise<void>; doubt(): void }[] = [];

let own: BusinessCalls | undefined;

/** The rows are built once, and show the business that was open when the owner opened the settings. */
export const ownCalls = () => (own ??= qv2Here());

/** One answer that any number of rows show. */
export function reading<Value>(read: () => Promise<Value>): Reading<Value> {
  const changed = listeners();
  let value: Value | undefined;
  let state: ReadState = { is: 'waiting' };
  let turn = 0;

  function become(next: ReadState) {
    turn++;
    state = next;
    changed.tell();
  }

  function take(next: Value) {
    value = next;
    become({ is: 'known' });
  }

  async function readAgain() {
    const mine = ++turn;
    try {
      const next = await read();
      if (mine === turn) take(next);
    } catch (failure) {
      if (mine === turn) become({ is: 'failed', failure });
    }
  }

  all.push({ state: () => state, readAgain, doubt: () => become({ is: 'waiting' }) });
  return {
    value: () => value,
    state: () => state,
    onChange: changed.add,
    readAgain,
    take,
    merge: (changes) => value && take({ ...value, ...changes }),
  };
}

/** Whatever was known may have been changed elsewhere since. */
export function doubtAll() {
  own = qv2Here();
  for (const one of all) one.doubt();
}

export function readAll() {
  for (const one of all) void one.readAgain();
}

/** Reads mostly fail together, so one retry serves them all. */
export async function readFailed(): Promise<void> {
  await Promise.all(all.filter((one) => one.state().is === 'failed').map((one) => one.readAgain()));
}
