/**
 * Mixes all sound: of scenes and the web pages in them, b-roll, voiceover, and music that gets quieter under speech.
 */
import { asPlainMedia } from '../encoder/media.ts';
import { round3 } from '../plan/values.ts';
import type { Music } from '../plan/video-plan.ts';
import { chain, stereo } from './encoder-args.ts';
import { brollInput, brollsOf, type Timeline } from './final-picture.ts';

export interface SceneSound {
  file: string;
  /** Seconds on the final timeline. */
  at: number;
  media_start: number;
  /** The length in seconds; 0 means up to the file's end. */
  duration: number;
  volume: number;
}

const DUCKING = 'threshold=0.025:ratio=9:attack=12:release=380:makeup=1';

/** The inputs and the filter graph that mix all sound. The graph's output is [a]. */
export function soundMix(timeline: Timeline, sounds: SceneSound[]): { inputs: string[]; graph: string } {
  const { plan, total, base, fileOf, infoOf } = timeline;
  const { voiceover, music } = plan;
  const inputs = ['-i', base];
  const graph: string[] = [];
  const mixed: string[] = [];
  let count = 1;
  const add = (name: string, input: string[], ...filters: (string | false)[]) => {
    inputs.push(...input);
    graph.push(`[${count++}:a:0]${chain(stereo, ...filters)}[${name}]`);
    return name;
  };
  const media = (file: string, ...args: string[]) => [...args, ...asPlainMedia, '-i', file];

  for (const [index, { file, at, media_start, duration, volume }] of sounds.entries()) {
    const cut = duration > 0 && `atrim=0:${duration}`;
    const input = media(file, '-ss', String(media_start));
    mixed.push(add(`page${index}`, input, `volume=${volume}`, cut, delayed(at)));
  }
  for (const [index, broll] of brollsOf(timeline).entries()) {
    const { mute, volume, source, start } = broll;
    if (mute || volume <= 0 || !infoOf(fileOf(source)).has_audio) continue;
    mixed.push(add(`broll${index}`, brollInput(broll, timeline), `volume=${volume}`, delayed(start)));
  }
  /** The sound under which the music gets quieter: the voiceover, or else the scenes. */
  let speech = '0:a';
  if (voiceover) {
    const { source, volume, start } = voiceover;
    speech = add('voice', media(fileOf(source)), `volume=${volume}`, delayed(start), 'apad');
  }
  if (music) {
    const input = media(fileOf(music.source), '-stream_loop', '-1', '-ss', String(music.offset));
    add('music', input, ...musicFilters(music, total));
    if (music.duck) {
      graph.push(`[${speech}]asplit=2[heard][key]`, `[music][key]sidechaincompress=${DUCKING}[ducked]`);
      speech = 'heard';
    }
    mixed.push(music.duck ? 'ducked' : 'music');
  }
  const all = voiceover ? ['0:a', ...mixed, speech] : [speech, ...mixed];
  const mix = `amix=inputs=${all.length}:duration=first:normalize=0:dropout_transition=0`;
  graph.push(`${all.map((name) => `[${name}]`).join('')}${mix}[a]`);
  return { inputs, graph: graph.join(';') };
}

function musicFilters({ start, fade_in, fade_out, volume }: Music, total: number) {
  const length = round3(Math.max(0.5, total - start));
  return [
    `atrim=0:${length}`,
    'asetpts=PTS-STARTPTS',
    fade_in > 0 && `afade=t=in:d=${fade_in}`,
    fade_out > 0 && `afade=t=out:st=${round3(Math.max(0, length - fade_out))}:d=${fade_out}`,
    `volume=${volume}`,
    delayed(start),
  ];
}

const delayed = (seconds: number) => `adelay=${Math.round(seconds * 1000)}:all=1`;
