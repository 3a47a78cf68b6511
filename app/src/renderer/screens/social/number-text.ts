import { formatNumber } from '../../words/figures.ts';

/** A whole number in the window's language, or a dash if it is unknown. */
export const numberText = (value: number | null | undefined): string =>
  typeof value === 'number' ? formatNumber(Math.round(value)) : '–';
