import { formatNumber } from '../../words/figures.ts';

/** A whole number in the window's language; what isn't known is a dash. */
export const numberText = (value: number | null | undefined): string =>
  typeof value === 'number' ? formatNumber(Math.round(value)) : '–';
