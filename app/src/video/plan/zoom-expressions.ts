/** Punch-ins as expressions of the encoder's zoom filter. They hold commas: quote them in a graph. */
import { round3 } from './values.ts';
import type { PunchIn } from './video-plan.ts';

/**
 * For a piece that begins at the scene time `offset`; undefined without punch-ins. Overlapping ones add up, and the later
 * in the list has the focus. Nothing nests: the encoder reads only some 90 levels.
 */
export function zoomExpressions(zooms: PunchIn[], offset = 0) {
  if (!zooms.length) return undefined;
  const time = `(it+${round3(offset)})`;
  const zoomed = zooms.map(({ start, end, scale, ease }) => {
    const eased = easedWindow(start, end, Math.min(ease, (end - start) / 2), time);
    return `(${scale - 1})*${eased}`;
  });
  const focus = (axis: 'x' | 'y') => {
    const moved = zooms.map((zoom, index) => {
      const covering = zooms
        .slice(index + 1)
        .filter(({ start, end }) => start <= zoom.end && end >= zoom.start)
        .map((later) => `*not(${during(later, time)})`);
      return `+(${zoom[axis] - 0.5})*${during(zoom, time)}${covering.join('')}`;
    });
    return `(0.5${moved.join('')})`;
  };
  return {
    z: `1+${zoomed.join('+')}`,
    x: `clip(iw*${focus('x')}-iw/zoom/2,0,iw-iw/zoom)`,
    y: `clip(ih*${focus('y')}-ih/zoom/2,0,ih-ih/zoom)`,
  };
}

const during = ({ start, end }: PunchIn, time: string) => `between(${time},${start},${end})`;

/** 0 outside `from` and `to`, 1 inside, with smooth flanks of `ease` seconds. */
function easedWindow(from: number, to: number, ease: number, time: string): string {
  const rise = ease > 0 ? `clip((${time}-${from})/${ease},0,1)` : `gte(${time},${from})`;
  const fall = ease > 0 ? `clip((${to}-${time})/${ease},0,1)` : `lte(${time},${to})`;
  return `${smooth(rise)}*${smooth(fall)}*between(${time},${from},${to})`;
}

const smooth = (step: string) => `(${step})*(${step})*(3-2*(${step}))`;
