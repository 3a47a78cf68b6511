// The lines of the map. A large team has a hundred, thousands of pixels long, so drawing them must be cheap: moving
// lines have a layer of their own, and resting ones get their dashes from a gradient.
import { whenDifferent } from '../../../shared/when-different.ts';
import { linePath, type Position } from './overview-layout.ts';
import type { OverviewEdge } from './overview-model.ts';

type Attributes = Record<string, string>;

export function mapLines() {
  const stripes = svg(
    'linearGradient',
    { id: 'handoff-stripes', gradientUnits: 'userSpaceOnUse', x2: '5', y2: '5', spreadMethod: 'repeat' },
    svg('stop', { offset: '0.6', 'stop-color': 'currentColor' }),
    svg('stop', { offset: '0.6', 'stop-color': 'currentColor', 'stop-opacity': '0' }),
  );
  const [resting, moving] = [sheet('resting', stripes), sheet('moving')];

  function show(edges: OverviewEdge[], positions: Map<string, Position>) {
    const cards = [...positions.values()];
    const paths = edges.flatMap((edge) => {
      const [from, to] = [positions.get(edge.from), positions.get(edge.to)];
      const state = edge.kind === 'handoff' ? edge.state : 'idle';
      return from && to ? [{ d: linePath(from, to, cards), class: edge.kind, 'data-state': state }] : [];
    });
    resting.show(paths.filter((path) => path['data-state'] !== 'working'));
    moving.show(paths.filter((path) => path['data-state'] === 'working'));
  }
  return { nodes: [resting.node, moving.node], show };
}

function sheet(name: string, ...always: Element[]) {
  const node = svg('svg', { class: name, 'aria-hidden': 'true' });
  const draw = whenDifferent();
  const show = (paths: Attributes[]) =>
    draw(paths, () => node.replaceChildren(...always, ...paths.map((path) => svg('path', path))));
  return { node, show };
}

function svg(tag: string, attributes: Attributes, ...children: Element[]) {
  const element = document.createElementNS('http://www.w3.org/2000/svg', tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value);
  element.append(...children);
  return element;
}
