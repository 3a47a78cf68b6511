import type { ScreenContext } from './context.ts';
import { lifeOf } from './life.ts';
import type { LeftPlace } from './platform-calls.ts';
import { screenDialogs } from './screen-dialogs.ts';

/**
 * A context for a view that may close before its screen: call `leave` then. If a change fails after that, the owner is
 * told so. `place` gives the view's name and the sentence for the failure.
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
