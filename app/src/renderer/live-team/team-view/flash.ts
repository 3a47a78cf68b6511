import { RM } from '../page/environment.ts';
import { TW } from './wall-state.ts';

/** Highlights a card with a ring, so that the owner notices it. */
export function flashWall(id: string) {
  const card = TW.cards.get(id)?.el;
  if (!TW.on || !card || RM.on) return;
  const ring = (width: number, share: number) => ({
    boxShadow: `0 0 0 ${width}px color-mix(in srgb, var(--accent) ${share}%, transparent)`,
  });
  card.animate([ring(0, 90), ring(10, 0)], { duration: 800, easing: 'ease-out' });
}
