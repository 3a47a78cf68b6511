import { onPlace } from '../place/index.ts';
import { state, type RunState } from '../window-state.ts';

const listeners: (() => void)[] = [];

/** The one way in which `state.run` is written. */
export function changeRun(change: Partial<RunState>) {
  const fields = Object.keys(change) as (keyof RunState)[];
  if (fields.every((field) => state.run[field] === change[field])) return;
  Object.assign(state.run, change);
  for (const listener of listeners) listener();
}

/** Told after every change of `state.run`, and when a move has made it new. */
export function onRunChanged(listener: () => void) {
  listeners.push(listener);
  onPlace('entered', listener);
}
