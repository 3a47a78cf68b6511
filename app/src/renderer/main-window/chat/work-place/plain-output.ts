// A command's output as a terminal would leave it standing. It is given what was collected, never a single chunk: a
// control sequence or a line end may be split between two.

/** Also one whose end hasn't come yet. */
const controlSequence = /\x1b\[[\d;?]*[A-Za-z]|\x1b(\[[\d;?]*)?$/g;

export function plainOutput(output: string): string {
  return output.replace(controlSequence, '').split('\n').map(lastState).join('\n');
}

/** Only as much is cleaned as these lines need. A line that has only been begun doesn't count. */
export function lastLines(output: string, count: number): string[] {
  let start = output.length;
  for (let found = 0; found <= count && start > 0; found++) start = output.lastIndexOf('\n', start - 1);
  const lines = plainOutput(output.slice(Math.max(start, 0))).split('\n');
  if (!lines.at(-1)) lines.pop();
  return lines.slice(-count);
}

/** A progress line is written over after each carriage return; until then it stands. */
function lastState(line: string): string {
  return line.split('\r').findLast(Boolean) ?? '';
}
