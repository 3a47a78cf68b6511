/** The latest date by field type. Else the browser accepts six digits for a year, and adds a typed hour to it. */
export const latestDate: Partial<Record<string, string>> = {
  date: '9999-12-31',
  'datetime-local': '9999-12-31T23:59',
};
