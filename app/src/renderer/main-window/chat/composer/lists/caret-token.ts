/** The typed text that opens a list of mentions or commands, up to the caret. */
interface CaretToken {
  kind: 'mention' | 'command';
  /** The text after "@" or "/". */
  query: string;
  start: number;
  end: number;
}

/** The mention or command before the caret. A command must be the only text in the box. */
export function tokenAtCaret(text: string, caret: number): CaretToken | undefined {
  const before = text.slice(0, caret);
  const mention = /(?<!\S)@([^\s@]{0,40})$/.exec(before);
  if (mention) return { kind: 'mention', query: mention[1] ?? '', start: mention.index, end: caret };
  if (/^\/[^\s/]{0,30}$/.test(before) && !text.slice(caret).trim()) {
    return { kind: 'command', query: before.slice(1), start: 0, end: caret };
  }
}
