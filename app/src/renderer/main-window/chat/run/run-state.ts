import { listeners } from '../../../shared/listeners.ts';
import { onPlace } from '../../ground/place/index.ts';
import { state, type RunState } from '../../ground/window-state.ts';

const changed = listeners();

/** Changes `state.run`. All changes have to use this function. */
export function changeRun(change: Partial<RunState>) {
  const fields = Object.keys(change) as (keyof RunState)[];
  if (fields.every((field) => state.run[field] === change[field])) return;
  Object.assign(state.run, change);
  changed.tell();
}

/** Adds a listener, called after every change of `state.run`, and when another conversation is opened. */
export function onRunChanged(listener: () => void) {
  changed.add(listener);
  onPlace('entered', listener);
}
