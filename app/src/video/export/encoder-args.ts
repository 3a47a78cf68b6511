/** What all commands to the encoder have in common: the forms of its outputs, colours and sounds, and how a graph is given. */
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

/** The filters of a chain; what is empty falls out. */
export const chain = (...filters: (string | false)[]) => filters.filter(Boolean).join(',');

/**
 * Pages and pictures come in RGB, and are converted as every player will read them. What is converted says so: else a
 * later filter would take it for something else and convert it again.
 */
const said = 'setparams=range=tv:colorspace=bt709:color_primaries=bt709:color_trc=bt709';
const videoColours = (from = '') => `scale=out_color_matrix=bt709:out_range=tv${from},${said}`;
export const toVideoColours = videoColours();

/** Footage that doesn't say how its colours are written is read as players read it: by its size. */
export const footageColours = ({ color_space, height }: MediaFile) =>
  videoColours(color_space ? '' : `:in_color_matrix=${height >= 720 ? 'bt709' : 'bt601'}`);

/** Some grades work in RGB: what leaves the chain, or is sharpened behind them, is video again. */
export function graded(grade: VideoGrade): string {
  const filters = gradeChain(grade).replace(/(colorbalance.*),unsharp/, `$1,${toVideoColours},unsharp`);
  return chain(said, filters, toVideoColours, 'format=yuv420p'); // a zoom before it has forgotten the colours
}

/** Of a scene or an overlay: its own, else the plan's. */
export const gradeOf = (part: { grade?: VideoGrade }, plan: VideoPlan) =>
  'grade' in part ? part.grade : plan.grade;
export const colourTags = [
  ...['-colorspace', 'bt709', '-color_primaries', 'bt709', '-color_trc', 'bt709', '-color_range', 'tv'],
];

/**
 * Every clip on the way to the video, so that clips can be joined as they are. No frame refers to a later one, and the
 * sound is plain samples: both are as long as the clip, to the frame.
 */
export const intermediate = ({ fps }: Frame) => [
  ...['-r', String(fps), '-c:v', 'libx264', '-preset', 'veryfast', '-crf', '12', '-bf', '0'],
  ...['-pix_fmt', 'yuv420p', ...colourTags],
  ...['-c:a', 'pcm_f32le', '-ar', String(SAMPLE_RATE), '-ac', '2'],
];

export const silentInput = ['-f', 'lavfi', '-i', `anullsrc=r=${SAMPLE_RATE}:cl=stereo`];

/** Pictures that arrive one by one, whatever their form: the graph is made once, and each is brought to it. */
export const picturesInput = ({ fps }: Frame) => [
  ...['-reinit_filter', '0', '-f', 'image2pipe', '-c:v', 'png', '-framerate', String(fps), '-i', 'pipe:0'],
];

/** Samples up to the end of this frame, so that whole clips add up. */
const samplesUntil = (frame: number, fps: number) => Math.round((frame * SAMPLE_RATE) / fps);

/** Exactly as long as the frames from `first` on, cut or with silence after it. */
export function soundOfFrames(first: number, count: number, fps: number): string {
  const samples = samplesUntil(first + count, fps) - samplesUntil(first, fps);
  return `apad=whole_len=${samples},atrim=end_sample=${samples}`;
}

export const stereo = `aresample=${SAMPLE_RATE},aformat=channel_layouts=stereo`;

/** The longest that every system takes as one argument, with room for the others. */
const LONGEST_ARGUMENT = 16_000;

/** A long graph goes in a file, which newer encoders read in another way. */
export async function graphArgs(graph: string, folder: string, { version }: EncoderInfo): Promise<string[]> {
  if (graph.length <= LONGEST_ARGUMENT) return ['-filter_complex', graph];
  const file = join(folder, 'graph.txt');
  await writeFile(file, graph);
  const isOlder = Number(/ffmpeg version n?(\d+)\./i.exec(version)?.[1] ?? Infinity) < 7;
  return [isOlder ? '-filter_complex_script' : '-/filter_complex', file];
}
