/** A Latin name in a Hebrew sentence keeps its own direction, and the other way round. */
export function isolated(value: string): string {
  return `\u2068${value.trim()}\u2069`;
}

/** A version number or an id reads from left to right in any sentence. */
export const isolate = (text: string) => `\u2066${text}\u2069`;
