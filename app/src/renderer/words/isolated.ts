/** A Latin name in a Hebrew sentence keeps its own direction, and the other way round. */
export function isolated(value: string): string {
  return `\u2068${value.trim()}\u2069`;
}
