// Lines of light between the neighboring columns of a map.
import { shape } from '../../../shared/svg-shape.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { runningDot } from '../svg.ts';

export function mapWires(isRtl: boolean) {
  const node = shape('svg', { class: 'core-map-wires', 'aria-hidden': 'true' });
  const whenOther = whenDifferent();

  return {
    node,
    draw(flow: HTMLElement, columns: HTMLElement[][]) {
      const box = flow.getBoundingClientRect();
      if (!box.width) return;
      const wires = columns.slice(0, -1).flatMap((from, pair) =>
        from.flatMap((one) =>
          columns[pair + 1]!.flatMap((other) => {
            const [a, b] = [one.getBoundingClientRect(), other.getBoundingClientRect()];
            const isBeside = isRtl ? a.left >= b.right : a.right <= b.left;
            if (!isBeside) return []; // stacked columns have no lines between them
            const [x1, x2] = isRtl ? [a.left, b.right] : [a.right, b.left];
            const [y1, y2] = [a.top + a.height / 2 - box.top, b.top + b.height / 2 - box.top];
            const middle = (x1 + x2) / 2 - box.left;
            const points = [x1 - box.left, y1, middle, y1, middle, y2, x2 - box.left, y2].map((v) =>
              v.toFixed(1),
            );
            const isLit = one.dataset.state === 'done' && other.dataset.state === 'done';
            const [x, y, ...rest] = points;
            return { path: `M${x} ${y}C${rest.join(' ')}`, isLit, begin: `${pair * 0.7}s` };
          }),
        ),
      );
      // drawing the same lines anew would restart their moving dots
      whenOther(wires, () => node.replaceChildren(...wires.map(wire)));
    },
  };
}

function wire({ path, isLit, begin }: { path: string; isLit: boolean; begin: string }) {
  const group = shape('g', { class: isLit ? 'lit' : '' });
  group.append(shape('path', { d: path }));
  if (isLit) group.append(runningDot(path, begin, '2.6s'));
  return group;
}
