// Shows the output of a command as a terminal would. Pass all of the collected output, not single chunks: a control
// sequence or a line end may be split between two chunks.

/** Includes a sequence whose end hasn't arrived yet. */
const controlSequence = /\x1b\[[\d;?]*[A-Za-z]|\x1b(\[[\d;?]*)?$/g;

export function plainOutput(output: string): string {
  return output.replace(controlSequence, '').split('\n').map(lastState).join('\n');
}

/** Cleans only as much output as these lines need. An empty last line doesn't count. */
export function lastLines(output: string, count: number): string[] {
  let start = output.length;
  for (let found = 0; found <= count && start > 0; found++) start = output.lastIndexOf('\n', start - 1);
  const lines = plainOutput(output.slice(Math.max(start, 0))).split('\n');
  if (!lines.at(-1)) lines.pop();
  return lines.slice(-count);
}

/** After a carriage return, new text overwrites the line. Until it comes, the old text stays. */
function lastState(line: string): string {
  return line.split('\r').findLast(Boolean) ?? '';
}
