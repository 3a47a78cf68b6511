import { wall } from './wall-state.ts';

const EDGE = 36;
const STEP = 14;

/** Scrolls the cards while something is dragged near an edge, so that places out of sight can be reached. */
export function scrollAtEdges({ clientX, clientY }: PointerEvent) {
  const { main } = wall();
  const { left, right, top, bottom } = main.getBoundingClientRect();
  const toward = (at: number, start: number, end: number) =>
    at < start + EDGE ? -STEP : at > end - EDGE ? STEP : 0;
  main.scrollBy({
    left: toward(clientX, left, right),
    top: toward(clientY, top, bottom),
    behavior: 'instant',
  });
}
