// What a video shows and sounds like, read back by the encoder.
import { execFileSync } from 'node:child_process';

const most = { maxBuffer: 1024 ** 3 };
const read = (args: string[]) => execFileSync('ffmpeg', ['-v', 'error', '-nostdin', ...args], most);

export type Colour = [red: number, green: number, blue: number];

/** The colour of one point in every frame, as a player shows it; the point is in fractions of the picture. */
export function coloursAt(file: string, x: number, y: number, input: string[] = []): Colour[] {
  const point = `crop=2:2:(iw-2)*${x}:(ih-2)*${y},scale=1:1:in_color_matrix=bt709,format=rgb24`;
  const bytes = read([...input, '-i', file, '-vf', point, '-f', 'rawvideo', '-']);
  return Array.from(
    { length: bytes.length / 3 },
    (_, at) => [...bytes.subarray(3 * at, 3 * at + 3)] as Colour,
  );
}

export const isNear = (one: Colour, other: Colour, much = 6) =>
  one.every((value, index) => Math.abs(value - other[index]!) <= much);

/** The loudest sample of every stretch of `seconds`. */
export function peaks(file: string, seconds: number): number[] {
  const bytes = read(['-i', file, '-vn', '-ac', '1', '-ar', '48000', '-f', 'f32le', '-']);
  const samples = new Float32Array(bytes.buffer, bytes.byteOffset, bytes.length >> 2);
  const size = Math.round(48_000 * seconds);
  return Array.from({ length: Math.ceil(samples.length / size) }, (_, at) =>
    samples.subarray(at * size, (at + 1) * size).reduce((peak, value) => Math.max(peak, Math.abs(value)), 0),
  );
}

/** The loudness of the whole file, in LUFS. */
export function loudness(file: string): number {
  const report = execFileSync(
    'sh',
    ['-c', 'exec ffmpeg -hide_banner -nostdin -i "$1" -vn -af ebur128 -f null - 2>&1', '', file],
    most,
  );
  return Number(/I:\s+(-?[\d.]+) LUFS\s+Threshold/.exec(String(report).split('Summary:')[1] ?? '')?.[1]);
}
