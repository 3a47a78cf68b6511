/**
 * Calls `write` only if the value differs from the one of this name in `last`, which notes what an element shows. For
 * cards that are painted often: comparing texts takes less time than comparing facts with `whenDifferent`.
 */
export function whenNew(
  last: Record<string, string>,
  name: string,
  value: string,
  write: (value: string) => void,
) {
  if (last[name] === value) return;
  last[name] = value;
  write(value);
}
