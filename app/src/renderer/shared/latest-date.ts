/**
 * The latest date by field type. Without such a limit the browser accepts six digits for a year, and takes an hour
 * typed after it as part of the year.
 */
export const latestDate: Partial<Record<string, string>> = {
  date: '9999-12-31',
  'datetime-local': '9999-12-31T23:59',
};
