/** Arguments that all encoder commands share: formats of clips, colours and sound, and how a filter graph is passed. */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { EncoderInfo } from '../encoder/encoder.ts';
import type { MediaFile } from '../encoder/media.ts';
import { gradeChain } from '../plan/picture-filters.ts';
import type { VideoGrade, VideoPlan } from '../plan/video-plan.ts';

export interface Frame {
  width: number;
  height: number;
  fps: number;
}

const SAMPLE_RATE = 48_000;

/** Joins filters, leaving out empty ones. */
export const chain = (...filters: (string | false)[]) => filters.filter(Boolean).join(',');

/** Labels the colours as those that players expect. Without this label, a later filter would convert them again. */
const said = 'setparams=range=tv:colorspace=bt709:color_primaries=bt709:color_trc=bt709';
const videoColours = (from = '') => `scale=out_color_matrix=bt709:out_range=tv${from},${said}`;
export const toVideoColours = videoColours();

/** The colours of footage. Without a colour label they are guessed from the height, as players do. */
export const footageColours = ({ color_space, height }: MediaFile) =>
  videoColours(color_space ? '' : `:in_color_matrix=${height >= 720 ? 'bt709' : 'bt601'}`);

/** The filters for a colour grade, which may switch to RGB: the picture is then converted back. */
export function graded(grade: VideoGrade): string {
  const filters = gradeChain(grade).replace(/(colorbalance.*),unsharp/, `$1,${toVideoColours},unsharp`);
  // the colours are labelled again, because a zoom removes the label
  return chain(said, filters, toVideoColours, 'format=yuv420p');
}

/** The grade of a scene or overlay. Without its own grade, that of the plan. */
export const gradeOf = (part: { grade?: VideoGrade }, plan: VideoPlan) =>
  'grade' in part ? part.grade : plan.grade;
export const colourTags = [
  ...['-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709', '-color_range', 'tv'],
];

/**
 * The format of all intermediate clips, to join them without encoding again. Without B-frames and with uncompressed
 * sound, picture and sound are exactly as long as the clip.
 */
export const intermediate = ({ fps }: Frame) => [
  ...['-r', String(fps), '-c:v', 'libx264', '-preset', 'veryfast', '-crf', '12', '-bf', '0'],
  ...['-pix_fmt', 'yuv420p', ...colourTags],
  ...['-c:a', 'pcm_f32le', '-ar', String(SAMPLE_RATE), '-ac', '2'],
];

export const silentInput = ['-f', 'lavfi', '-i', `anullsrc=r=${SAMPLE_RATE}:cl=stereo`];

/** Reads pictures one by one. Pictures in another format are converted to that of the first one. */
export const picturesInput = ({ fps }: Frame) => [
  ...['-reinit_filter', '0', '-f', 'image2pipe', '-c:v', 'png', '-framerate', String(fps), '-i', 'pipe:0'],
];

/** The number of sound samples up to this frame, rounded so that clips add up exactly. */
const samplesUntil = (frame: number, fps: number) => Math.round((frame * SAMPLE_RATE) / fps);

/** Cuts or extends the sound to exactly these frames. */
export function soundOfFrames(first: number, count: number, fps: number): string {
  const samples = samplesUntil(first + count, fps) - samplesUntil(first, fps);
  return `apad=whole_len=${samples},atrim=end_sample=${samples}`;
}

export const stereo = `aresample=${SAMPLE_RATE},aformat=channel_layouts=stereo`;

/** Longer filter graphs are passed in a file. Most systems accept one of this length beside the other arguments. */
const LONGEST_ARGUMENT = 16_000;

/** Passes a long filter graph in a file. Newer encoders have another option for that. */
export async function graphArgs(graph: string, folder: string, { version }: EncoderInfo): Promise<string[]> {
  if (graph.length <= LONGEST_ARGUMENT) return ['-filter_complex', graph];
  const file = join(folder, 'graph.txt');
  await writeFile(file, graph);
  const isOlder = Number(/ffmpeg version n?(\d+)\./i.exec(version)?.[1] ?? Infinity) < 7;
  return [isOlder ? '-filter_complex_script' : '-/filter_complex', file];
}
