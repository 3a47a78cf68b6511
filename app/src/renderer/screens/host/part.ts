import type { ScreenContext } from './context.ts';
import { lifeOf } from './life.ts';
import type { LeftPlace } from './platform-calls.ts';
import { screenDialogs } from './screen-dialogs.ts';

/**
 * For a view that goes before its screen does: what it starts through `ctx` ends with `leave`, and at the screen's leave. A
 * view of one thing among many says in `place` what that is called.
 */
export function partOf(
  screen: ScreenContext,
  place?: Partial<LeftPlace>,
): { ctx: ScreenContext; leave(): void } {
  const life = new AbortController();
  const { signal } = life;
  const leave = screen.onLeave(() => life.abort());
  const own = { ...lifeOf(signal), ...screenDialogs(signal), ...screen.callsOfPart(signal, place) };
  return { ctx: { ...screen, signal, ...own }, leave };
}
