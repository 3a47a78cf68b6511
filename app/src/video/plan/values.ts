/** Functions that read the fields of a plan. Nearly right values are accepted. */

/**
 * Reads a number as JavaScript does, also from a text, a truth value or null. Anything else gives `otherwise`, by
 * default NaN, which fails every comparison.
 */
export function num(value: unknown, otherwise = NaN): number {
  const isReadable = value === null || ['number', 'string', 'boolean'].includes(typeof value);
  const read = isReadable ? Number(value) : NaN;
  // a smaller number would be written with an exponent, which the encoder can't read as a time
  if (Math.abs(read) < 1e-6) return 0;
  return Number.isFinite(read) ? read : otherwise;
}

export const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/** Rounds to three decimals. For a time these are milliseconds. */
export const round3 = (value: number) => Math.round(value * 1000) / 1000;

/** Reads a number, with a default and limits. */
export const bounded = (value: unknown, usual: number, least: number, most: number) =>
  clamp(num(value, usual), least, most);

export const wholeBounded = (value: unknown, usual: number, least: number, most: number) =>
  clamp(Math.round(num(value, usual)), least, most);

export function oneOf<Choice extends string, Default extends string>(
  choices: readonly Choice[],
  value: unknown,
  otherwise: Default,
): Choice | Default {
  return choices.find((choice) => choice === value) ?? otherwise;
}
