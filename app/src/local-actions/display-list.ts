/** The computer's displays in one fixed order, so that a `display_index` means the same monitor everywhere. */
import { shell, type Bounds } from '../shell/index.ts';

export interface Display extends Bounds {
  index: number;
  id: string;
  primary: boolean;
  scale: number;
}

/** The displays, sorted from left to right, then from top to bottom. */
export function displayList(): Display[] {
  return shell.desktop.screens
    .displays()
    .toSorted((one, other) => one.bounds.x - other.bounds.x || one.bounds.y - other.bounds.y)
    .map(({ id, primary, bounds, scale }, index) => ({ index, id, primary, ...bounds, scale }));
}
