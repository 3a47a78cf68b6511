/** Makes lines of text that arrives in pieces: trimmed, never empty. One that outgrows `longest` is ended there. */
export function cutIntoLines(onLine: (line: string) => void, longest = 32_000_000) {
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
    /** Takes what is carried as a last line. */
    end,
  };
}
