import { qrMatrix } from './qr-matrix.ts';

const SVG = 'http://www.w3.org/2000/svg';
/** The width of the light border, which readers need to find the code. */
const QUIET = 4;

/** Draws the code dark on white in both themes. Throws as `qrMatrix` does. */
export function qrSvg(text: string, px = 176): SVGSVGElement {
  const matrix = qrMatrix(text);
  const size = matrix.length + 2 * QUIET;
  const squares = matrix.flatMap((row, y) =>
    row.map((isDark, x) => (isDark ? `M${x + QUIET} ${y + QUIET}h1v1h-1z` : '')),
  );
  const svg = make('svg', {
    viewBox: `0 0 ${size} ${size}`,
    width: px,
    height: px,
    'shape-rendering': 'crispEdges',
    class: 'acc-profile-qr',
  });
  svg.append(
    make('rect', { width: size, height: size, fill: '#fff' }),
    make('path', { d: squares.join(''), fill: '#000' }),
  );
  return svg;
}

function make<Tag extends keyof SVGElementTagNameMap>(tag: Tag, attributes: Record<string, string | number>) {
  const element = document.createElementNS(SVG, tag);
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
  return element;
}
