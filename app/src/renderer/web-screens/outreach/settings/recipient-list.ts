/** Splits a list of recipients at line breaks, commas and semicolons. Duplicates are dropped. */
export const splitRecipientList = (text: string): string[] => [
  ...new Set(
    text
      .split(/[\n,;]/)
      .map((one) => one.trim())
      .filter(Boolean),
  ),
];
