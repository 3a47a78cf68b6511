/**
 * Makes one video file of a plan in one aspect ratio: renders and joins the scenes, adds overlays and sound, and checks
 * the result.
 */
import { writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { createFreely } from '../../foundation/atomic-write.ts';
import { sawWrite } from '../../owner-files/step-watch.ts';
import { mapFewAtOnce } from '../../shared/few-at-once.ts';
import { shell } from '../../shell/index.ts';
import { blackSpans, probe } from '../encoder/media.ts';
import { run } from '../encoder/run.ts';
import { buildLayerPage, captionFonts } from '../layer/layer-page.ts';
import { publishOutput } from '../outputs.ts';
import { withClock } from '../pages/clock.ts';
import { offsetWords, sceneStarts } from '../plan/timeline.ts';
import { round3 } from '../plan/values.ts';
import type { CaptionWord, TimeRange, VideoExport } from '../plan/video-plan.ts';
import { wordsFor } from '../speech-words.ts';
import { graphArgs } from './encoder-args.ts';
import type { ExportContext } from './export-context.ts';
import { finalEncoding, finalPicture, type Timeline } from './final-picture.ts';
import { evenLoudness } from './loudness.ts';
import { soundMix, type SceneSound } from './sound-mix.ts';
import { encodePage, footageClip, htmlClip, imageClip, joinClips } from './scene-clips.ts';

export interface VideoOutput {
  aspect: string;
  path: string;
  view_url: string;
  width: number;
  height: number;
  fps: number;
  duration_s: number;
  size_bytes: number;
  has_audio: boolean;
  black_spans: TimeRange[];
  notes: string[];
  captions: { words: number; first: string } | null;
}

/** How full the progress bar is when all scenes are rendered, and when they are joined. */
const SCENES = 0.6;
const JOINED = 0.65;

interface Scenes {
  base: string;
  total: number;
  sounds: SceneSound[];
  notes: string[];
}

export async function renderExport(
  context: ExportContext,
  { aspect }: VideoExport,
  folder: string,
  names: Iterable<string>,
): Promise<VideoOutput> {
  const { plan, ff, signal } = context;
  const { base, total, sounds, notes } = await renderScenes(context);
  const words = (await captionWords(context, base)).filter(({ start }) => start < total);
  const layer = await writeLayer(context, words, total);
  const path = await createFreely(folder, names, (part) =>
    encodeFinal(context, { base, total, sounds, notes }, layer, part),
  );
  await sawWrite(path);

  const [file, black] = await Promise.all([probe(ff.ffprobe, path), blackSpans(ff.ffmpeg, path, { signal })]);
  if (Math.abs(file.duration - total) > 0.25)
    notes.push(`${aspect}: the file is ${round3(file.duration)}s, the timeline ${round3(total)}s`);
  if (black.length) {
    const spans = black.map(({ from, to }) => `${round3(from)}–${round3(to)}s`).join(', ');
    notes.push(`${aspect}: black for ${spans} — check whether that is intended`);
  }
  return {
    aspect,
    path,
    view_url: publishOutput(path, plan.title),
    width: file.width,
    height: file.height,
    fps: file.fps,
    duration_s: round3(file.duration),
    size_bytes: file.size_bytes,
    has_audio: file.has_audio,
    black_spans: black,
    notes,
    captions: words.length ? { words: words.length, first: firstWords(words) } : null,
  };
}

const firstWords = (words: CaptionWord[]) =>
  words
    .slice(0, 3)
    .map(({ text }) => text)
    .join(' ');

async function renderScenes(context: ExportContext): Promise<Scenes> {
  const { plan, ff, dir, frame, sources, info, tick } = context;
  const notes: string[] = [];
  const heard: { scene: number; sound: Omit<SceneSound, 'at'> & { start: number } }[] = [];
  const clips: string[] = [];
  for (const [index, scene] of plan.scenes.entries()) {
    const number = index + 1;
    const clip = join(dir, `clip-${index}.mov`);
    const onProgress = (part: number) =>
      tick(`scene ${number}/${plan.scenes.length}`, (SCENES * (index + part)) / plan.scenes.length);
    onProgress(0);
    if (scene.kind === 'html') {
      for (const { file, src, ...sound } of await htmlClip(context, scene, clip, onProgress)) {
        if (file && (await isHeard(ff.ffprobe, file)))
          heard.push({ scene: index, sound: { file, ...sound } });
        else notes.push(`an <audio> of scene ${number} could not be loaded (${src.slice(0, 80)})`);
      }
    } else {
      const file = sources.get(scene.source)!;
      if (scene.kind === 'image') await imageClip(context, scene, file, clip, onProgress);
      else {
        const kept = await footageClip(context, scene, file, info.get(file)!, clip, onProgress);
        const { removed_seconds: removed, pieces } = kept;
        if (removed > 0.05) {
          notes.push(
            `scene ${number}: ${removed}s of ${basename(file)} removed (cuts and silences), ${pieces} pieces kept`,
          );
        }
      }
    }
    clips.push(clip);
  }
  const lengths = await mapFewAtOnce(4, clips, async (clip) =>
    Math.round((await probe(ff.ffprobe, clip)).duration * frame.fps),
  );

  const base = join(dir, 'base.mov');
  const onProgress = (part: number) => tick('joining', SCENES + (JOINED - SCENES) * part);
  onProgress(0);
  const overlap = await joinClips(context, clips, lengths, base, onProgress);
  const durations = lengths.map((length) => length / frame.fps);
  const { starts } = sceneStarts(durations, overlap / frame.fps);
  const sounds = heard.map(({ scene, sound: { start, ...sound } }) => ({
    ...sound,
    at: round3(starts[scene]! + start),
  }));
  return { base, total: (await probe(ff.ffprobe, base)).duration, sounds, notes };
}

/** Whether the file of an <audio> element can be read and has sound. */
const isHeard = (ffprobe: string, file: string) =>
  probe(ffprobe, file).then(
    ({ has_audio }) => has_audio,
    () => false,
  );

async function captionWords(context: ExportContext, base: string): Promise<CaptionWord[]> {
  const { plan, ff, dir, sources, agentId, signal, shared, tick } = context;
  const { captions, voiceover } = plan;
  if (!captions || captions.from === 'words') return captions?.words ?? [];
  const hear = async (file: string, text: string) => {
    const options = { text, language: captions.language, agentId, signal };
    const { words, cost_usd } = await wordsFor(ff, file, dir, options);
    context.cost += cost_usd;
    return words;
  };
  if (captions.from === 'audio') {
    tick('transcribing the footage', JOINED);
    return (shared.baseWords ??= await hear(base, captions.text));
  }
  if (!voiceover) return [];
  if (voiceover.words.length) return offsetWords(voiceover.words, voiceover.start);
  tick('timing the captions', JOINED);
  shared.voiceWords ??= await hear(sources.get(voiceover.source)!, captions.text || voiceover.text);
  return offsetWords(shared.voiceWords, voiceover.start);
}

/** Writes the page with the captions and overlays. Undefined if there are none. */
async function writeLayer(context: ExportContext, words: CaptionWord[], total: number) {
  const { plan, dir, frame } = context;
  const overlays = plan.overlays.flatMap((overlay) =>
    overlay.kind === 'html' && overlay.start < total ? [overlay] : [],
  );
  if (!overlays.length && !words.length) return undefined;
  const page = join(dir, `layer-${context.seq++}.html`);
  const captions = plan.captions && { ...plan.captions, words };
  const fontService = process.env['QV_FONT_SERVICE'];
  await writeFile(page, withClock(buildLayerPage({ ...frame, captions, overlays, fontService })));
  return page;
}

async function encodeFinal(context: ExportContext, scenes: Scenes, layer: string | undefined, part: string) {
  const { plan, ff, dir, frame, sources, info, pageFiles, signal, tick } = context;
  const { base, total, sounds } = scenes;
  const onProgress = (done: number) => tick('mixing and encoding', JOINED + (1 - JOINED) * Math.min(1, done));
  onProgress(0);
  const timeline: Timeline = {
    ...{ plan, frame, base, total },
    fileOf: (source) => sources.get(source)!,
    infoOf: (file) => info.get(file)!,
  };
  const sound = await mixSound(context, timeline, sounds);
  const { inputs, graph } = finalPicture(timeline, sound, Boolean(layer));
  const args = ['-y', ...inputs, ...(await graphArgs(graph, dir, ff)), ...finalEncoding(timeline), part];
  if (!layer) {
    await run(ff.ffmpeg, args, { signal, onProgress: (seconds) => onProgress(seconds / total) });
    return;
  }
  const faces = captionFonts.map((name) => [name, join(shell.app.folder('assets'), name)] as const);
  const withFaces = {
    ...context,
    pageFiles: { ...pageFiles, assets: new Map([...pageFiles.assets, ...faces]) },
  };
  await encodePage(withFaces, args, { page: layer, seconds: total, transparent: true, onProgress });
}

async function mixSound(context: ExportContext, timeline: Timeline, sounds: SceneSound[]): Promise<string> {
  const { ff, dir, signal, plan } = context;
  const mix = join(dir, 'mix.wav');
  const { inputs, graph } = soundMix(timeline, sounds);
  const output = ['-map', '[a]', '-t', String(timeline.total), '-c:a', 'pcm_f32le', mix];
  await run(ff.ffmpeg, ['-y', ...inputs, ...(await graphArgs(graph, dir, ff)), ...output], { signal });
  return plan.loudness === null ? mix : evenLoudness(context, mix, plan.loudness);
}
