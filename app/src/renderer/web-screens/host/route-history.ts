// The navigation history of one web screen, for `react-router`. It never touches the window's address.
import { createPath, parsePath, type Location, type Navigator, type To } from 'react-router';

export interface RouteHistory extends Navigator {
  location(): Location;
  onMove(tell: () => void): () => void;
}

/** `leave` is called with paths that belong to other screens; this screen then stays where it is. */
export function openRouteHistory(
  first: string,
  isOwn: (path: string) => boolean,
  leave: (path: string) => void,
): RouteHistory {
  let made = 0;
  const places = [placeOf(first)];
  let at = 0;
  const listeners = new Set<() => void>();

  function placeOf(to: To, state: unknown = null): Location {
    const parts = typeof to === 'string' ? parsePath(to) : to;
    return { pathname: '/', search: '', hash: '', ...parts, state, key: String(made++) } as Location;
  }
  function move(to: To, change: () => void) {
    const path = typeof to === 'string' ? to : createPath(to);
    if (!isOwn(path)) return leave(path);
    change();
    for (const tell of listeners) tell();
  }

  return {
    location: () => places[at]!,
    onMove(tell) {
      listeners.add(tell);
      return () => listeners.delete(tell);
    },
    createHref: (to) => (typeof to === 'string' ? to : createPath(to)),
    push: (to, state) => move(to, () => places.splice(++at, Infinity, placeOf(to, state))),
    replace: (to, state) => move(to, () => (places[at] = placeOf(to, state))),
    go(steps) {
      at = Math.min(Math.max(at + steps, 0), places.length - 1);
      for (const tell of listeners) tell();
    },
  };
}
