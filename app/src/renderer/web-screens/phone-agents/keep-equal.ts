/** `next`, with the previous object for each part that is equal, so that React redraws only what has changed. */
export function keepEqual<Value>(before: unknown, next: Value): Value {
  if (Object.is(before, next)) return next;
  if (!isHolder(before) || !isHolder(next) || Array.isArray(before) !== Array.isArray(next)) return next;
  const [keys, earlier] = [Object.keys(next), Object.keys(before)];
  const parts = keys.map((key) => keepEqual(before[key], next[key]));
  const isSame =
    keys.length === earlier.length &&
    keys.every((key, at) => key === earlier[at] && parts[at] === before[key]);
  if (isSame) return before as Value;
  return (Array.isArray(next) ? parts : Object.fromEntries(keys.map((key, at) => [key, parts[at]]))) as Value;
}

const isHolder = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;
