// Draws QR codes. Nothing of it is loaded by a page that shows none.
export { qrMatrix } from './qr-matrix.ts';
export { qrSvg } from './qr-svg.ts';
