import type { PictureForm } from './types.ts';

export interface Size {
  width: number;
  height: number;
}

export function fittedSize(
  { width, height }: Size,
  { maxWidth = width, maxHeight = height }: PictureForm,
): Size {
  const factor = Math.min(1, maxWidth / width, maxHeight / height);
  return { width: Math.max(1, Math.round(width * factor)), height: Math.max(1, Math.round(height * factor)) };
}
