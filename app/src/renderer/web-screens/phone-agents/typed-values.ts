/** "a, , b" is two words. */
export const readWords = (text: string) =>
  text
    .split(',')
    .map((word) => word.trim())
    .filter(Boolean);

/** `values` with this one. An empty value takes its key out. */
export function withValue(values: Record<string, string>, key: string, value: string) {
  const { [key]: _, ...others } = values;
  return value ? { ...values, [key]: value } : others;
}
