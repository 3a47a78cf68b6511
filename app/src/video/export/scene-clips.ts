/** Renders each scene as a clip in the common format, with exactly its frames and sound of the same length. */
import { copyFile, open, rename, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { PassThrough } from 'node:stream';
import { once } from 'node:events';
import { asPlainMedia, silences, type MediaFile } from '../encoder/media.ts';
import { run } from '../encoder/run.ts';
import { withClock } from '../pages/clock.ts';
import { renderFrames, type FrameOptions, type PageSound } from '../pages/page-frames.ts';
import { autoFit } from '../plan/picture-filters.ts';
import { keepSegments } from '../plan/timeline.ts';
import { round3 } from '../plan/values.ts';
import type { FootageScene, HtmlScene, ImageScene } from '../plan/video-plan.ts';
import { gradeOf, graphArgs, intermediate, picturesInput, silentInput } from './encoder-args.ts';
import type { ExportContext } from './export-context.ts';
import { footageGraph, imageGraph, pageGraph, piecesInFrames, transitionGraph } from './scene-commands.ts';

type Progress = (fraction: number) => void;

/** How many bytes of drawn pictures may wait for the encoder: a few frames, since some take longer to encode. */
const WAITING_BYTES = 16 * 1024 ** 2;

const framesOf = (seconds: number, { frame: { fps } }: ExportContext) =>
  Math.max(1, Math.round(seconds * fps));

export async function htmlClip(
  context: ExportContext,
  { html, duration }: HtmlScene,
  clip: string,
  onProgress: Progress,
): Promise<PageSound[]> {
  const { frame, dir } = context;
  const page = join(dir, `page-${context.seq++}.html`);
  await writeFile(page, withClock(html));
  const graph = await graphArgs(pageGraph(framesOf(duration, context), frame), dir, context.ff);
  const args = ['-y', ...picturesInput(frame), ...silentInput, ...graph, ...clipOutput(context, clip)];
  return (await encodePage(context, args, { page, seconds: duration, onProgress })).sounds;
}

/** Draws the page and encodes it at the same time. If one of these fails, the other stops. */
export async function encodePage(
  { ff, frame, pageFiles, signal }: ExportContext,
  args: string[],
  page: Pick<FrameOptions, 'page' | 'seconds' | 'transparent' | 'onProgress'>,
) {
  const stop = new AbortController();
  const together = { signal: AbortSignal.any([signal, stop.signal]) };
  const pictures = new PassThrough({ highWaterMark: WAITING_BYTES });
  let failure: unknown;
  const fail = (reason: unknown) => {
    failure ??= reason;
    stop.abort();
  };
  const drawing = renderFrames({
    ...frame,
    ...page,
    ...together,
    pageFiles,
    async onFrame(picture) {
      if (!pictures.write(picture)) await once(pictures, 'drain', together);
    },
  }).then((rendered) => {
    pictures.end();
    return rendered;
  });
  const encoding = run(ff.ffmpeg, args, { ...together, input: pictures });
  const [rendered] = await Promise.all([drawing.catch(fail), encoding.catch(fail)]);
  pictures.destroy();
  if (failure || !rendered) throw failure;
  return rendered;
}

export async function imageClip(
  context: ExportContext,
  scene: ImageScene,
  file: string,
  clip: string,
  onProgress: Progress,
) {
  const { frame, dir, plan, ff, signal } = context;
  const ending = await pictureEnding(file);
  // copied to a simple name, because the encoder would read some names as patterns for several files
  const picture = join(dir, `image-${context.seq++}${ending}`);
  await copyFile(file, picture);
  const moves = ending === '.gif';
  const frames = framesOf(scene.duration, context);
  const input = moves
    ? ['-stream_loop', '-1', '-f', 'gif', '-protocol_whitelist', 'file', '-i', picture]
    : ['-f', 'image2', '-pattern_type', 'none', '-protocol_whitelist', 'file', '-i', picture];
  const graph = imageGraph(scene, frames, gradeOf(scene, plan), frame, moves);
  const args = [...input, ...silentInput, ...(await graphArgs(graph, dir, ff))];
  await run(ff.ffmpeg, ['-y', ...args, ...clipOutput(context, clip)], {
    signal,
    onProgress: (seconds) => onProgress(Math.min(1, seconds / scene.duration)),
  });
}

const beginnings: [ending: string, bytes: RegExp][] = [
  ['.png', /^\x89PNG/],
  ['.jpg', /^\xff\xd8\xff/],
  ['.gif', /^GIF8/],
  ['.webp', /^RIFF.{4}WEBP/s],
  ['.bmp', /^BM/],
  ['.tif', /^(II\*\0|MM\0\*)/],
];

/** The file ending that fits the first bytes, for the encoder. Pictures from the web may have a wrong ending. */
async function pictureEnding(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(16), 0, 16, 0);
    const start = buffer.toString('latin1', 0, bytesRead);
    const known = beginnings.find(([, bytes]) => bytes.test(start));
    return known?.[0] ?? (/^\.[a-z\d]{1,8}$/.exec(extname(path).toLowerCase()) ?? [''])[0];
  } finally {
    await file.close();
  }
}

export async function footageClip(
  context: ExportContext,
  scene: FootageScene,
  file: string,
  info: MediaFile,
  clip: string,
  onProgress: Progress,
): Promise<{ pieces: number; removed_seconds: number }> {
  const { frame, dir, ff, signal, plan } = context;
  const { remove_silences: quiet, cuts, in: inPoint, out: outPoint, speed } = scene;
  const found = quiet && info.has_audio ? await silences(ff.ffmpeg, file, { ...quiet, signal }) : [];
  const segments = keepSegments({
    duration: info.duration,
    inPoint,
    outPoint,
    cuts,
    silences: found.map(({ from, to }) => ({ from, to: Math.min(to, info.duration) })),
    keep: quiet?.keep ?? 0,
  });
  const pieces = piecesInFrames(segments, speed, frame.fps, info.fps);
  if (!pieces.length) throw new Error(`nothing of ${basename(file)} is left after the cuts`);

  const fit = scene.fit || context.fit || autoFit(info.width, info.height, frame.width, frame.height);
  const look = { fit, grade: gradeOf(scene, plan) };
  const parts: string[] = [];
  for (const [index, piece] of pieces.entries()) {
    const part = join(dir, `seg-${context.seq++}.mov`);
    const graph = await graphArgs(footageGraph(scene, info, piece, look, frame), dir, ff);
    // a little more than needed is read, since the last frame may begin late
    const seek = ['-ss', String(piece.from), '-t', String(round3(piece.length + 0.1 * speed))];
    const args = ['-y', ...seek, ...asPlainMedia, '-i', file, ...silentInput, ...graph];
    await run(ff.ffmpeg, [...args, ...clipOutput(context, part)], {
      signal,
      onProgress(seconds) {
        const done = Math.min(1, (seconds * frame.fps) / piece.frames);
        onProgress((index + done) / pieces.length);
      },
    });
    parts.push(part);
  }
  await concatCopy(context, parts, clip);
  const used = Math.min(outPoint ?? info.duration, info.duration) - inPoint;
  const kept = segments.reduce((sum, [from, to]) => sum + to - from, 0);
  return { pieces: segments.length, removed_seconds: round3(used - kept) };
}

const clipOutput = ({ frame }: ExportContext, clip: string) => [
  ...['-map', '[v]', '-map', '[a]', ...intermediate(frame), clip],
];

/** Joins clips of the same format without encoding them again. */
async function concatCopy({ ff, dir, signal, seq }: ExportContext, parts: string[], output: string) {
  const [only] = parts;
  if (only && parts.length === 1) return rename(only, output);
  const list = join(dir, `concat-${seq}.txt`);
  await writeFile(list, parts.map((part) => `file '${basename(part)}'\n`).join(''));
  await run(ff.ffmpeg, ['-y', '-f', 'concat', '-safe', '0', '-i', list, '-c', 'copy', output], { signal });
}

/** Joins the clips with transitions. Returns by how many frames neighbouring clips overlap. */
export async function joinClips(
  context: ExportContext,
  clips: string[],
  lengths: number[],
  output: string,
  onProgress: Progress,
): Promise<number> {
  const { plan, frame, dir, ff, signal } = context;
  const { type, duration } = plan.transition;
  if (type === 'cut' || clips.length === 1) {
    await concatCopy(context, clips, output);
    return 0;
  }
  const overlap = Math.max(1, Math.floor(Math.min(duration * frame.fps, Math.min(...lengths) / 2.5) + 1e-6));
  const graph = await graphArgs(transitionGraph(type, lengths, overlap, frame), dir, ff);
  const inputs = clips.flatMap((clip) => ['-i', clip]);
  const total = lengths.reduce((sum, length) => sum + length - overlap, overlap) / frame.fps;
  // without an exact length the encoder may repeat the last frame
  const until = ['-t', String(Math.floor(total * 1e6) / 1e6)];
  await run(ff.ffmpeg, ['-y', ...inputs, ...graph, ...until, ...clipOutput(context, output)], {
    signal,
    onProgress: (seconds) => onProgress(Math.min(1, seconds / total)),
  });
  return overlap;
}
