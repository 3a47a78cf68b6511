// Bars that show who is speaking: they follow the owner's voice, or move by themselves.
import { h, type ScreenContext } from '../host/index.ts';
import type { Status } from './call/index.ts';

const BARS = 36;
const MIDDLE = (BARS - 1) / 2;

/** The height of bar `at` in a frame, from 0.05 to 1. `pitches`: how loud the owner's voice is at each pitch. */
function barHeight(at: number, frame: number, isSpeaking: boolean, pitches?: Uint8Array): number {
  const away = Math.abs(at - MIDDLE);
  const shape = 0.55 + 0.45 * Math.cos((away / MIDDLE) * 1.45);
  const height = () => {
    if (pitches) return 0.12 + ((pitches[Math.floor(away * 1.6) + 1] ?? 0) / 255) * 1.3;
    if (!isSpeaking) return (0.16 + 0.34 * (0.5 + 0.5 * Math.sin(0.045 * frame + 0.42 * at))) * shape;
    const beat = Math.abs(Math.sin(0.13 * frame + 0.45 * at));
    return (0.34 + 0.46 * beat * (0.55 + 0.45 * Math.sin(0.05 * frame + 0.3 * at))) * shape + 0.06;
  };
  return Math.min(1, Math.max(0.05, height()));
}

export function wave(ctx: ScreenContext, status: () => Status, pitches: () => Uint8Array | undefined) {
  const bars = Array.from({ length: BARS }, () => h('i'));
  const node = h('.vt-wave', { ariaHidden: 'true' }, bars);
  const calm = matchMedia('(prefers-reduced-motion: reduce)');
  let frame = 0;
  let next = requestAnimationFrame(draw);

  function draw() {
    next = requestAnimationFrame(draw);
    if (!calm.matches) frame++;
    const heard = pitches();
    const isSpeaking = status() === 'speaking';
    for (const [at, bar] of bars.entries())
      bar.style.scale = `1 ${barHeight(at, frame, isSpeaking, heard).toFixed(3)}`;
  }

  ctx.onLeave(() => cancelAnimationFrame(next));
  return node;
}
