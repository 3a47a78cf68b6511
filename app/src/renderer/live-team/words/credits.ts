/** Writes a number of credits: as a whole number from 10 up, else with at most one decimal. */
export function fmtCredits(value: unknown): string {
  const credits = Number(value) || 0;
  return String(credits >= 10 ? Math.round(credits) : Math.round(credits * 10) / 10);
}
