/** The last pass: b-roll and the page layer over the joined scenes, all sounds mixed, and the file as it is kept. */
import { asPlainMedia, type MediaFile } from '../encoder/media.ts';
import { fitFilter } from '../plan/picture-filters.ts';
import { round3 } from '../plan/values.ts';
import type { BrollOverlay, VideoPlan } from '../plan/video-plan.ts';
import {
  colourTags,
  footageColours,
  graded,
  gradeOf,
  picturesInput,
  stereo,
  toVideoColours,
  type Frame,
} from './encoder-args.ts';

export interface SceneSound {
  file: string;
  /** Seconds on the final timeline. */
  at: number;
  media_start: number;
  /** 0 is to the file's end. */
  duration: number;
  volume: number;
}

export interface FinalParts {
  plan: VideoPlan;
  frame: Frame;
  /** Seconds of the joined scenes. */
  total: number;
  base: string;
  /** The layer page's pictures come through the standard input. */
  hasLayer: boolean;
  fileOf(source: string): string;
  infoOf(file: string): MediaFile;
  sounds: SceneSound[];
}

/** Everything before the output's name. The graph's outputs are [v] and [a]. */
export function finalCommand(parts: FinalParts): { inputs: string[]; graph: string } {
  const { plan, frame, total, base, hasLayer, fileOf, infoOf, sounds } = parts;
  const inputs: string[] = [];
  let count = 0;
  const input = (...args: string[]) => {
    inputs.push(...args);
    return count++;
  };
  const media = (file: string, ...args: string[]) => input(...args, ...asPlainMedia, '-i', file);

  input('-i', base);
  const layer = hasLayer ? input(...picturesInput(frame)) : undefined;
  const graph: string[] = [];
  const mix: string[] = [];
  let picture = '0:v';

  const brolls = plan.overlays.filter(
    (overlay): overlay is BrollOverlay => overlay.kind === 'broll' && overlay.start < total,
  );
  for (const [index, broll] of brolls.entries()) {
    const { source, start, volume, mute } = broll;
    const file = fileOf(source);
    const seconds = round3(Math.min(broll.duration, total - start));
    const at = media(file, '-ss', String(broll.in), '-t', String(seconds));
    graph.push(...brollPicture(broll, at, index, picture, parts));
    picture = `over${index}`;
    if (mute || !infoOf(file).has_audio || volume <= 0) continue;
    graph.push(`[${at}:a:0]${stereo},volume=${volume},${delayed(start)}[broll${index}]`);
    mix.push(`broll${index}`);
  }
  if (layer !== undefined) {
    graph.push(
      `[${layer}:v]scale,format=rgba,${toVideoColours},format=yuva420p,setpts=PTS-STARTPTS[layer]`,
      `[${picture}][layer]overlay=0:0:format=yuv420:eof_action=pass[layered]`,
    );
    picture = 'layered';
  }
  graph.push(`[${picture}]format=yuv420p[v]`);

  const { voiceover, music } = plan;
  let spoken: string | undefined;
  if (voiceover) {
    const at = media(fileOf(voiceover.source));
    graph.push(`[${at}:a:0]${stereo},volume=${voiceover.volume},${delayed(voiceover.start)},apad[voice]`);
    spoken = 'voice';
  }
  const fromPages = sounds.map(({ file, at, media_start, duration, volume }, index) => {
    const number = media(file, '-ss', String(media_start));
    const cut = duration ? `,atrim=0:${duration}` : '';
    graph.push(`[${number}:a:0]${stereo},volume=${volume}${cut},${delayed(at)}[page${index}]`);
    return `page${index}`;
  });

  let scenes = '0:a';
  const added: string[] = [];
  if (music) {
    const at = media(fileOf(music.source), '-stream_loop', '-1', '-ss', String(music.offset));
    const length = round3(Math.max(0.5, total - music.start));
    const { fade_in, fade_out } = music;
    const chained = [
      `${stereo},atrim=0:${length},asetpts=PTS-STARTPTS`,
      ...(fade_in > 0 ? [`afade=t=in:d=${fade_in}`] : []),
      ...(fade_out > 0 ? [`afade=t=out:st=${round3(Math.max(0, length - fade_out))}:d=${fade_out}`] : []),
      `volume=${music.volume}`,
      delayed(music.start),
    ];
    graph.push(`[${at}:a:0]${chained.join(',')}[music]`);
    added.push('music');
    if (music.duck) {
      graph.push(
        `[${spoken ?? scenes}]asplit=2[heard][key]`,
        '[music][key]sidechaincompress=threshold=0.025:ratio=9:attack=12:release=380:makeup=1[ducked]',
      );
      added[0] = 'ducked';
      if (spoken) spoken = 'heard';
      else scenes = 'heard';
    }
  }
  const all = [scenes, ...fromPages, ...mix, ...added, ...(spoken ? [spoken] : [])];
  const mixed = `amix=inputs=${all.length}:duration=first:normalize=0:dropout_transition=0`;
  const { loudness } = plan;
  const even = loudness === null ? '' : `,loudnorm=I=${loudness}:TP=-1.5:LRA=11,aresample=48000`;
  graph.push(
    `${all.map((label) => `[${label}]`).join('')}${mixed}${even},aformat=sample_fmts=fltp:channel_layouts=stereo[a]`,
  );
  return { inputs, graph: graph.join(';') };
}

export const finalEncoding = ({ quality }: VideoPlan, { fps }: Frame, total: number) => [
  ...['-map', '[v]', '-map', '[a]', '-t', String(round3(total)), '-r', String(fps)],
  ...['-c:v', 'libx264', '-preset', 'medium', '-crf', quality === '4k' ? '19' : '17', '-profile:v', 'high'],
  ...['-pix_fmt', 'yuv420p', ...colourTags],
  ...['-c:a', 'aac', '-b:a', '192k', '-ar', '48000', '-movflags', '+faststart', '-f', 'mp4'],
];

const delayed = (seconds: number) => `adelay=${Math.round(seconds * 1000)}:all=1`;

function brollPicture(broll: BrollOverlay, input: number, index: number, below: string, parts: FinalParts) {
  const { plan, frame, fileOf, infoOf } = parts;
  const { width, height, fps } = frame;
  const { source, fit, start, duration } = broll;
  const info = infoOf(fileOf(source));
  return [
    `[${input}:V:0]fps=${fps},${footageColours(info)},format=yuv420p[in${index}]`,
    fitFilter(fit, width, height, `in${index}`, `fit${index}`),
    `[fit${index}]${graded(gradeOf(broll, plan))},setpts=PTS-STARTPTS+${start}/TB[shown${index}]`,
    `[${below}][shown${index}]overlay=0:0:enable='between(t,${start},${round3(start + duration)})':eof_action=pass[over${index}]`,
  ];
}
