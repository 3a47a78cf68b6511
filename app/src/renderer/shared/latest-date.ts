/** The latest date by field type. Else the browser accepts six digits for a year, and adds an hour typed next. */
export const latestDate: Partial<Record<string, string>> = {
  date: '9999-12-31',
  'datetime-local': '9999-12-31T23:59',
};
