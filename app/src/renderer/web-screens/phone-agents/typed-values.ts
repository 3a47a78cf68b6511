/** Splits text at commas, without empty parts: "a, , b" has two words. */
export const readWords = (text: string) =>
  text
    .split(',')
    .map((word) => word.trim())
    .filter(Boolean);

/** A copy of `values` with another value for `key`. An empty value removes the key. */
export function withValue(values: Record<string, string>, key: string, value: string) {
  const { [key]: _, ...others } = values;
  return value ? { ...values, [key]: value } : others;
}
