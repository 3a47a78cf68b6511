// How often an automation runs.

const UNITS = { minutes: 1, hours: 60, days: 1440 };
export type Unit = keyof typeof UNITS;

const LEAST = 15;

export const minutesOf = (every: number, unit: Unit) => Math.max(LEAST, (every || 1) * UNITS[unit]);

/** The interval in the largest unit that gives a whole number. */
export function intervalOf(minutes: number): { every: number; unit: Unit } {
  const total = Math.max(LEAST, minutes || UNITS.days);
  const unit = (['days', 'hours'] as const).find((one) => total % UNITS[one] === 0) ?? 'minutes';
  return { every: total / UNITS[unit], unit };
}
