/** Reads what a media file contains. A file from outside is opened as plain media, never as a list of other files. */
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { asFields, asNumber, asRecords, textOrJson, type Fields } from '../../foundation/outside-values.ts';
import { messageOf } from '../../shared/error-mark.ts';
import type { TimeRange } from '../plan/video-plan.ts';
import { printed, run } from './run.ts';

export interface MediaSummary {
  duration: number;
  /** The width of the picture as it is shown, after any rotation. */
  width: number;
  height: number;
  fps: number;
  video_codec: string;
  audio_codec: string;
  has_video: boolean;
  has_audio: boolean;
  audio_channels: number;
  sample_rate: number;
  size_bytes: number;
  format: string;
}

/** Adds fields that only a render needs. */
export interface MediaFile extends MediaSummary {
  /** How the colours are encoded; empty if the file doesn't say. */
  color_space: string;
}

const SUMMARY_MS = 60_000;

/** Formats that contain their own picture and sound, and can't refer to other files. */
const PLAIN_FORMATS = [
  'mov,mp4,m4a,3gp,3g2,mj2,matroska,webm,avi,flv,asf,mpeg,mpegts,mpegvideo,mxf,dv,h264,hevc,m4v,ivf,obu,nut,rm',
  'mp3,wav,w64,aiff,au,caf,aac,ac3,eac3,flac,ogg,amr,ape,wv,tta',
  'gif,apng,png_pipe,jpeg_pipe,webp_pipe,bmp_pipe,tiff_pipe',
].join(',');

/** The arguments before "-i" for every file that comes from outside. */
export const asPlainMedia = ['-format_whitelist', PLAIN_FORMATS, '-protocol_whitelist', 'file'];

/** Rejects pipes and devices, which might never end. */
export async function checkPlainFile(file: string) {
  if (!(await stat(file)).isFile()) throw new Error(`cannot read ${basename(file)}: it is not a file`);
}

export async function probe(ffprobe: string, file: string): Promise<MediaFile> {
  const name = basename(file);
  await checkPlainFile(file);
  const wished = ['-v', 'error', '-print_format', 'json', '-show_format', '-show_streams'];
  const text = await printed(ffprobe, [...wished, ...asPlainMedia, file], SUMMARY_MS).catch(
    (failure: unknown) => {
      throw new Error(`cannot read ${name}: ${messageOf(failure).slice(0, 200)}`);
    },
  );
  try {
    return summaryOf(asFields(JSON.parse(text)));
  } catch {
    throw new Error(`cannot read ${name}`);
  }
}

export function summaryOf({ format: told, streams }: Fields): MediaFile {
  const format = asFields(told);
  const all = asRecords(streams);
  const isCover = ({ disposition }: Fields) => asNumber(asFields(disposition).attached_pic) !== 0;
  const picture = all.find((stream) => stream.codec_type === 'video' && !isCover(stream));
  const sound = all.find((stream) => stream.codec_type === 'audio');
  const sides = [asNumber(picture?.width), asNumber(picture?.height)];
  const [width = 0, height = 0] = Math.abs(turnOf(picture)) % 180 === 90 ? sides.reverse() : sides;
  return {
    duration: asNumber(format.duration) || asNumber(picture?.duration) || asNumber(sound?.duration),
    width,
    height,
    fps: rate(picture?.avg_frame_rate) || rate(picture?.r_frame_rate),
    video_codec: textOrJson(picture?.codec_name),
    audio_codec: textOrJson(sound?.codec_name),
    has_video: Boolean(picture),
    has_audio: Boolean(sound),
    audio_channels: asNumber(sound?.channels),
    sample_rate: asNumber(sound?.sample_rate),
    size_bytes: asNumber(format.size),
    format: textOrJson(format.format_name),
    color_space: textOrJson(picture?.color_space),
  };
}

function turnOf(picture: Fields = {}): number {
  const turned = asRecords(picture.side_data_list).find((data) => 'rotation' in data);
  return asNumber(turned ? turned.rotation : asFields(picture.tags).rotate);
}

function rate(fraction: unknown): number {
  const [above = 0, below = 0] = textOrJson(fraction).split('/').map(Number);
  return below && Number.isFinite(above / below) ? Math.round((above / below) * 100) / 100 : 0;
}

/** Finds the silences in a file. If the file ends with a silence, `to` is infinite. */
export async function silences(
  ffmpeg: string,
  file: string,
  {
    threshold_db = -35,
    min_silence = 0.45,
    signal,
  }: { threshold_db?: number; min_silence?: number; signal?: AbortSignal } = {},
): Promise<TimeRange[]> {
  const found: TimeRange[] = [];
  let open: number | undefined;
  const detector = `silencedetect=noise=${threshold_db}dB:d=${min_silence}`;
  await checkPlainFile(file);
  await run(ffmpeg, [...asPlainMedia, '-i', file, '-vn', '-af', detector, '-f', 'null', '-'], {
    signal,
    onLine(line) {
      const [, start] = /silence_start: *(-?[\d.]+(?:e-?\d+)?)/.exec(line) ?? [];
      const [, end] = /silence_end: *(-?[\d.]+(?:e-?\d+)?)/.exec(line) ?? [];
      if (start !== undefined) open = Math.max(0, Number(start));
      if (end === undefined || open === undefined) return;
      found.push({ from: open, to: Number(end) });
      open = undefined;
    },
  });
  return open === undefined ? found : [...found, { from: open, to: Infinity }];
}

/** Finds the parts of a video in which the picture is black. */
export async function blackSpans(ffmpeg: string, file: string, { signal }: { signal?: AbortSignal } = {}) {
  const found: TimeRange[] = [];
  const detector = 'blackdetect=d=0.5:pix_th=0.06';
  await run(ffmpeg, [...asPlainMedia, '-i', file, '-an', '-vf', detector, '-f', 'null', '-'], {
    signal,
    onLine(line) {
      const [, from, to] = /black_start: *([\d.]+)\s+black_end: *([\d.]+)/.exec(line) ?? [];
      if (from && to) found.push({ from: Number(from), to: Number(to) });
    },
  });
  return found;
}
