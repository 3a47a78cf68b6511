/** The last encoding: puts b-roll and the layer with captions over the joined scenes, and writes the final file. */
import { asPlainMedia, type MediaFile } from '../encoder/media.ts';
import { fitFilter } from '../plan/picture-filters.ts';
import { round3 } from '../plan/values.ts';
import type { BrollOverlay, VideoPlan } from '../plan/video-plan.ts';
import {
  chain,
  colourTags,
  footageColours,
  graded,
  gradeOf,
  picturesInput,
  toVideoColours,
  type Frame,
} from './encoder-args.ts';

export interface Timeline {
  plan: VideoPlan;
  frame: Frame;
  /** The file with the joined scenes. */
  base: string;
  total: number;
  fileOf(source: string): string;
  infoOf(file: string): MediaFile;
}

export const brollsOf = ({ plan, total }: Timeline) =>
  plan.overlays.filter(
    (overlay): overlay is BrollOverlay => overlay.kind === 'broll' && overlay.start < total,
  );

/** The arguments that open a b-roll and read only the part that is shown. */
export const brollInput = (
  { in: from, duration, start, source }: BrollOverlay,
  { total, fileOf }: Timeline,
) => [
  ...['-ss', String(from), '-t', String(round3(Math.min(duration, total - start)))],
  ...[...asPlainMedia, '-i', fileOf(source)],
];

/** The last encoding's inputs (scenes, sound, pictures of the caption layer, each b-roll) and its filter graph. */
export function finalPicture(timeline: Timeline, sound: string, hasLayer: boolean) {
  const { base, frame } = timeline;
  const inputs = ['-i', base, '-i', sound, ...(hasLayer ? picturesInput(frame) : [])];
  const graph: string[] = [];
  let picture = '0:v';
  for (const [index, broll] of brollsOf(timeline).entries()) {
    inputs.push(...brollInput(broll, timeline));
    graph.push(...overlaid(broll, index, index + (hasLayer ? 3 : 2), picture, timeline));
    picture = `over${index}`;
  }
  if (hasLayer) {
    const seeThrough = chain(
      'scale',
      'format=rgba',
      toVideoColours,
      'format=yuva420p',
      'setpts=PTS-STARTPTS',
    );
    graph.push(
      `[2:v]${seeThrough}[layer]`,
      `[${picture}][layer]overlay=0:0:format=yuv420:eof_action=pass[layered]`,
    );
    picture = 'layered';
  }
  return { inputs, graph: [...graph, `[${picture}]format=yuv420p[v]`].join(';') };
}

export const finalEncoding = ({ plan, frame, total }: Timeline) => [
  ...['-map', '[v]', '-map', '1:a', '-t', String(round3(total)), '-r', String(frame.fps)],
  ...['-c:v', 'libx264', '-preset', 'medium', '-crf', plan.quality === '4k' ? '19' : '17'],
  ...['-profile:v', 'high', '-pix_fmt', 'yuv420p', ...colourTags],
  ...['-c:a', 'aac', '-b:a', '192k', '-ar', '48000', '-movflags', '+faststart', '-f', 'mp4'],
];

function overlaid(broll: BrollOverlay, index: number, input: number, below: string, timeline: Timeline) {
  const { plan, frame, fileOf, infoOf } = timeline;
  const { width, height, fps } = frame;
  const { source, fit, start, duration } = broll;
  const shown = `between(t,${start},${round3(start + duration)})`;
  return [
    `[${input}:V:0]fps=${fps},${footageColours(infoOf(fileOf(source)))},format=yuv420p[in${index}]`,
    fitFilter(fit, width, height, `in${index}`, `fit${index}`),
    `[fit${index}]${graded(gradeOf(broll, plan))},setpts=PTS-STARTPTS+${start}/TB[shown${index}]`,
    `[${below}][shown${index}]overlay=0:0:enable='${shown}':eof_action=pass[over${index}]`,
  ];
}
