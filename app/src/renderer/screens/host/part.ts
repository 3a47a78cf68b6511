import type { ScreenContext } from './context.ts';
import { lifeOf } from './life.ts';
import { screenDialogs } from './screen-dialogs.ts';

/** For a view that goes before its screen does: what it starts through `ctx` ends with `leave`, and at the screen's leave. */
export function partOf(screen: ScreenContext): { ctx: ScreenContext; leave(): void } {
  const life = new AbortController();
  const { signal } = life;
  const leave = screen.onLeave(() => life.abort());
  const own = { ...lifeOf(signal), ...screenDialogs(signal), ...screen.callsOfPart(signal) };
  return { ctx: { ...screen, signal, ...own }, leave };
}
