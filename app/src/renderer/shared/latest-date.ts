/** The latest date by field type. Without it the browser takes six digits for a year, even those typed for the hour. */
export const latestDate: Partial<Record<string, string>> = {
  date: '9999-12-31',
  'datetime-local': '9999-12-31T23:59',
};
