import { h, type ScreenContext } from '../../host/index.ts';
import { t } from '../words.ts';

const BARS = 9;
const TICK_MS = 50;
const LOUDER = 6;
const LEAST = 0.08;

/** Bars that show how loud the owner has just spoken. A timer moves them, even in a covered window. */
export function levelMeter(ctx: ScreenContext, level: () => number) {
  const bars = Array.from({ length: BARS }, () => h('i'));
  const node = h('span.core-meter', { hidden: true, role: 'meter', ariaLabel: t('micLevel') }, bars);
  let readings = bars.map(() => 0);
  let stop: (() => void) | undefined;

  function tick() {
    const now = Math.min(1, level() * LOUDER);
    readings = [...readings.slice(1), now];
    for (const [at, bar] of bars.entries())
      bar.style.scale = `1 ${Math.max(LEAST, readings[at]!).toFixed(3)}`;
    node.ariaValueNow = String(Math.round(now * 100));
  }

  return {
    node,
    show(isShown: boolean) {
      node.hidden = !isShown;
      if (!isShown) {
        stop?.();
        stop = undefined;
      } else stop ??= ctx.every(TICK_MS, tick, { whileHidden: true });
    },
  };
}
