// The lines from the heading of the board to its tiles.
import { shape } from '../../../shared/svg-shape.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { runningDot } from '../svg.ts';

export function wireLayer() {
  const node = shape('svg', { class: 'core-wires', 'aria-hidden': 'true' });
  const whenOther = whenDifferent();

  return {
    node,
    /** Draws a line from `from`, the heading above the tiles, to each tile. `stage` is the element that scrolls. */
    draw(stage: HTMLElement, from: HTMLElement | null, tiles: HTMLElement[]) {
      const box = stage.getBoundingClientRect();
      const middle = (element: HTMLElement) => {
        const { left, width, top, bottom } = element.getBoundingClientRect();
        const x = left + width / 2 - box.left + stage.scrollLeft;
        return { x, top: top - box.top + stage.scrollTop, bottom: bottom - box.top + stage.scrollTop };
      };
      const wires = from
        ? tiles.map((tile) => {
            const [start, end] = [middle(from), middle(tile)];
            return {
              path: curve(start.x, start.bottom + 2, end.x, end.top - 2),
              state: tile.dataset.state ?? 'queued',
            };
          })
        : [];
      // drawing the same lines anew would restart their moving dots
      whenOther(wires, () => {
        node.replaceChildren(...wires.map(({ path, state }) => wire(path, state)));
        node.style.blockSize = '0';
        node.style.blockSize = wires.length ? `${stage.scrollHeight}px` : '0';
      });
    },
  };
}

function curve(x1: number, y1: number, x2: number, y2: number) {
  const bend = Math.max(24, (y2 - y1) / 2);
  const points = [x1, y1 + bend, x2, y2 - bend, x2, y2].map((value) => value.toFixed(1));
  return `M${x1.toFixed(1)} ${y1.toFixed(1)}C${points.join(' ')}`;
}

function wire(path: string, state: string) {
  const group = shape('g', { class: state });
  group.append(shape('path', { d: path }), shape('path', { d: path, class: 'flow' }));
  if (state !== 'working') return group;
  for (const begin of ['0s', '1.1s']) group.append(runningDot(path, begin, '2.2s'));
  return group;
}
