// The data behind the settings' rows, read again whenever the settings open. The rows are locked until it's read.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import { newest } from '../../../../shared/late-answers.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';

type ReadState = { is: 'waiting' | 'known' } | { is: 'failed'; failure: unknown };

export interface Reading<Value> {
  /** The last known value, even while a newer read is under way or has failed. */
  value(): Value | undefined;
  state(): ReadState;
  onChange(listener: () => void): void;
  /** Reads the value again. Never throws: `state` holds the result. The rows keep their content until the answer. */
  readAgain(): Promise<void>;
  /** Sets the value from an event or the answer to a save. The result of a read still under way is then ignored. */
  take(value: Value): void;
  /** Applies the changes of a save to the known value. */
  merge(changes: Partial<Value>): void;
}

const all: { state(): ReadState; readAgain(): Promise<void>; doubt(): void }[] = [];

let own: BusinessCalls | undefined;

/**
 * The calls to the main process for the business that was open when the settings opened. The settings stay with this
 * business.
 */
export const ownCalls = () => (own ??= qv2OfOpenBusiness());

/** A value from the platform that any number of rows can share. */
export function reading<Value>(read: () => Promise<Value>): Reading<Value> {
  const changed = listeners();
  let value: Value | undefined;
  let state: ReadState = { is: 'waiting' };
  const begin = newest();

  function become(next: ReadState) {
    begin(); // a read still under way no longer counts
    state = next;
    changed.tell();
  }

  function take(next: Value) {
    value = next;
    become({ is: 'known' });
  }

  async function readAgain() {
    const isWanted = begin();
    try {
      const next = await read();
      if (isWanted()) take(next);
    } catch (failure) {
      if (isWanted()) become({ is: 'failed', failure });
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

/** Marks all values as outdated when the settings are opened: they may have been changed on another device. */
export function markAllOutdated() {
  own = qv2OfOpenBusiness();
  for (const one of all) one.doubt();
}

export function readAll() {
  for (const one of all) void one.readAgain();
}

/** Retries all failed reads at once, since they mostly fail together. */
export async function readFailed(): Promise<void> {
  await Promise.all(all.filter((one) => one.state().is === 'failed').map((one) => one.readAgain()));
}
