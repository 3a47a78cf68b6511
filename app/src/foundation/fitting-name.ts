/** The longest file name that file systems accept, in bytes. Letters of many scripts take two or three bytes. */
const LONGEST_BYTES = 255;

/** The file name, shortened where the file system would refuse it. `room` bytes stay free, such as for a number. */
export function fittingName(name: string, room = 0): string {
  const ending = /\.\w{1,10}$/.exec(name)?.[0] ?? '';
  const letters = [...name.slice(0, name.length - ending.length)];
  while (Buffer.byteLength(letters.join('') + ending) > LONGEST_BYTES - room) letters.pop();
  return letters.join('') + ending;
}
