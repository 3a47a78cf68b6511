import { shape } from '../svg-shape.ts';
import { qrMatrix } from './qr-matrix.ts';

/** The width of the light border, in squares of the code. Scanners need the border to find the code. */
const QUIET = 4;

/** Draws the code dark on white in both themes. Throws if the text is too long for a QR code. */
export function qrSvg(text: string, px = 176): SVGSVGElement {
  const matrix = qrMatrix(text);
  const size = matrix.length + 2 * QUIET;
  const squares = matrix.flatMap((row, y) =>
    row.map((isDark, x) => (isDark ? `M${x + QUIET} ${y + QUIET}h1v1h-1z` : '')),
  );
  const svg = shape('svg', {
    viewBox: `0 0 ${size} ${size}`,
    width: px,
    height: px,
    'shape-rendering': 'crispEdges',
    class: 'acc-profile-qr',
  });
  svg.append(
    shape('rect', { width: size, height: size, fill: '#fff' }),
    shape('path', { d: squares.join(''), fill: '#000' }),
  );
  return svg;
}
