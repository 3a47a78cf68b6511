// Shows the output of a command as a terminal would. Pass all of the collected output, not single chunks: a control
// sequence or a line end may be split between two chunks.

/** Matches control sequences, also one whose end hasn't arrived yet. */
const controlSequence = /\x1b\[[\d;?]*[A-Za-z]|\x1b(\[[\d;?]*)?$/g;

export function plainOutput(output: string): string {
  return output.replace(controlSequence, '').split('\n').map(lastState).join('\n');
}

/** The last lines of an output, without an empty line at the end. The rest of the output isn't processed. */
export function lastLines(output: string, count: number): string[] {
  let start = output.length;
  for (let found = 0; found <= count && start > 0; found++) start = output.lastIndexOf('\n', start - 1);
  const lines = plainOutput(output.slice(Math.max(start, 0))).split('\n');
  if (!lines.at(-1)) lines.pop();
  return lines.slice(-count);
}

/** What a terminal shows of a line with carriage returns: text after one overwrites the text before it. */
function lastState(line: string): string {
  return line.split('\r').findLast(Boolean) ?? '';
}
