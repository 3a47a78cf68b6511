import type { OpenShift, TimeClockOverview } from '../records.ts';

export interface InRow extends OpenShift {
  isLate: boolean;
  /** The shift from which the employee forgot to clock out. */
  missing?: OpenShift;
}

/** The employees who are clocked in, and those who forgot to clock out. Nobody is listed twice. */
export function inNow({ in_now, missing_out, late }: TimeClockOverview): InRow[] {
  const isIn = new Set(in_now.map(({ employee_id }) => employee_id));
  const forgotten = missing_out.filter(({ employee_id }) => !isIn.has(employee_id));
  return [...in_now, ...forgotten].map((row) => ({
    ...row,
    isLate: late.includes(row.employee_id),
    missing: missing_out.find(({ employee_id }) => employee_id === row.employee_id),
  }));
}
