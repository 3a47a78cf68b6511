// Draws QR codes. Pages without one don't load this.
export { qrMatrix } from './qr-matrix.ts';
export { qrSvg } from './qr-svg.ts';
