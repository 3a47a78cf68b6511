// Draws QR codes. Pages without a QR code don't load this module.
export { qrMatrix } from './qr-matrix.ts';
export { qrSvg } from './qr-svg.ts';
