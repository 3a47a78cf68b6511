import { shape } from '../../shared/svg-shape.ts';

/** A dot that moves along the path again and again. */
export function runningDot(path: string, begin: string, dur: string) {
  const dot = shape('circle', { r: '3.5' });
  dot.append(shape('animateMotion', { path, begin, dur, repeatCount: 'indefinite' }));
  return dot;
}
