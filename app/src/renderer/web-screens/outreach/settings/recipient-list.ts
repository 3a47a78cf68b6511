/**
 * Splits a list of recipients, who stand on separate lines, or between commas and semicolons. Duplicates are dropped.
 */
export const splitRecipientList = (text: string): string[] => [
  ...new Set(
    text
      .split(/[\n,;]/)
      .map((one) => one.trim())
      .filter(Boolean),
  ),
];
