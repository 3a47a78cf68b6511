/** Turns zooms into expressions for the encoder's filter. They contain commas: quote them in a graph. */
import { round3 } from './values.ts';
import type { PunchIn } from './video-plan.ts';

const GROUP = 16;

/**
 * The zoom factor and the picture's position, as expressions, for a piece of a scene that begins `offset` seconds after
 * the scene does. Overlapping zooms add up, and the picture follows the focus of the later one.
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
        .map((later) => `not(${during(later, time)})`);
      const factors = [`(${zoom[axis] - 0.5})`, during(zoom, time), ...covering];
      return combined(factors, '*');
    });
    return `(0.5+${combined(moved, '+')})`;
  };
  return {
    z: `1+${combined(zoomed, '+')}`,
    x: `clip(iw*${focus('x')}-iw/zoom/2,0,iw-iw/zoom)`,
    y: `clip(ih*${focus('y')}-ih/zoom/2,0,ih-ih/zoom)`,
  };
}

/** Joins many terms in small groups: the encoder reads only about 90 nested levels, and each term adds one. */
function combined(parts: string[], sign: '+' | '*'): string {
  const groups: string[] = [];
  for (let at = 0; at < parts.length; at += GROUP) groups.push(parts.slice(at, at + GROUP).join(sign));
  return groups.length === 1 ? groups[0]! : groups.map((group) => `(${group})`).join(sign);
}

const during = ({ start, end }: PunchIn, time: string) => `between(${time},${start},${end})`;

/** An expression that is 1 between `from` and `to` and 0 outside, with a smooth change of `ease` seconds. */
function easedWindow(from: number, to: number, ease: number, time: string): string {
  const rise = ease > 0 ? `clip((${time}-${from})/${ease},0,1)` : `gte(${time},${from})`;
  const fall = ease > 0 ? `clip((${to}-${time})/${ease},0,1)` : `lte(${time},${to})`;
  return `${smooth(rise)}*${smooth(fall)}*between(${time},${from},${to})`;
}

const smooth = (step: string) => `(${step})*(${step})*(3-2*(${step}))`;
