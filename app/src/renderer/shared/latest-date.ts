/** By the type of a field. Without it the browser takes six digits for a year, and an hour typed behind it joins them. */
export const latestDate: Partial<Record<string, string>> = {
  date: '9999-12-31',
  'datetime-local': '9999-12-31T23:59',
};
