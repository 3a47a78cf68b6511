const LONGEST = 32_000_000;

/** Splits text that arrives in pieces into trimmed, non-empty lines. Also splits lines longer than `longest`. */
export function cutIntoLines(onLine: (line: string) => void, longest = LONGEST) {
  let carried = '';
  function end() {
    const line = carried.trim();
    carried = '';
    if (line) onLine(line);
  }
  return {
    take(text: string) {
      for (const [index, part] of text.split('\n').entries()) {
        if (index > 0 || carried.length > longest) end();
        carried += part;
      }
    },
    /** Ends the last line, which may have no line break. */
    end,
  };
}
