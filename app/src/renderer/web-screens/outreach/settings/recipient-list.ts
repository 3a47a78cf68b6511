/** One on each line, or after a comma or semicolon; each once, in their order. */
export const splitRecipientList = (text: string): string[] => [
  ...new Set(
    text
      .split(/[\n,;]/)
      .map((one) => one.trim())
      .filter(Boolean),
  ),
];
