/** "a, , b" is two words. */
export const readWords = (text: string) =>
  text
    .split(',')
    .map((word) => word.trim())
    .filter(Boolean);
