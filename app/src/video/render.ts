/**
 * Renders a plan's videos on this computer. Nothing is written unless the plan matches the owner's approval card. Each
 * source becomes a file and each scene a clip of whole frames. The clips are joined, and captions and overlays are
 * drawn over them. Web pages in a video are served from an origin of their own, and only `pages/page-frames.ts` moves
 * their clock. Files from outside are opened with `asPlainMedia`.
 */
import { existsSync } from 'node:fs';
import { mkdir, readFile } from 'node:fs/promises';
import { basename, join, resolve } from 'node:path';
import { sha256 } from '../foundation/file-digest.ts';
import { readBodyLimited } from '../foundation/limited-body.ts';
import { textOrJson, type Fields } from '../foundation/outside-values.ts';
import { apiUpload } from '../platform/client.ts';
import { messageOf } from '../shared/error-mark.ts';
import type { Approved, VideoWork } from './approved.ts';
import { ensure, type EnsuredEncoder } from './encoder/encoder.ts';
import { checkPlainFile, probe, type MediaFile } from './encoder/media.ts';
import { renderExport, type VideoOutput } from './export/render-export.ts';
import type { ExportContext } from './export/export-context.ts';
import { withJobFolder } from './job-folders.ts';
import { outputNames } from './output-names.ts';
import type { PageFiles } from './pages/page-frames.ts';
import { normalizePlan } from './plan/normalize-plan.ts';
import { localSources } from './plan/plan-sources.ts';
import { round3 } from './plan/values.ts';
import { sizeFor, type VideoPlan } from './plan/video-plan.ts';
import { progress } from './progress.ts';
import { fetchPlatformFile, platformPath, resolveSources } from './sources.ts';

const MAX_PLAN_BYTES = 8 * 1024 * 1024;
const MAX_UPLOAD_BYTES = 300 * 1024 * 1024;

interface VideoRenderResult {
  title: string;
  outputs: VideoOutput[];
  output_dir: string;
  render_seconds: number;
  ffmpeg: Pick<EnsuredEncoder, 'version' | 'source' | 'installed_now'>;
  blocked_requests?: string[];
  upload?: { download_url: string; document_attachment: unknown } | { skipped: string };
  cost_usd: number;
  note: string;
}

export async function renderVideo(
  work: VideoWork,
  outputDir: string,
  approved: Approved,
  signal: AbortSignal,
): Promise<VideoRenderResult> {
  progress(work, 'preparing', 0);
  const plan = await fetchPlan(work, signal);
  await checkPlan(plan, work, outputDir, approved);

  const folder = approved.placeOf(outputDir);
  if (!folder) throw new Error(`${outputDir} leads somewhere else now; nothing was done`);
  await mkdir(folder, { recursive: true });
  const onProgress = (fraction: number) => progress(work, 'installing_ffmpeg', fraction);
  const ff = await ensure({ signal, onProgress });
  const since = performance.now();
  const pageFiles: PageFiles = { assets: new Map(), refused: new Set() };
  const { outputs, cost } = await withJobFolder('render', async (jobFolder) => {
    progress(work, 'fetching', 0.02);
    const sources = await resolveSources(plan, {
      folder: jobFolder,
      signal,
      localFile: (path) => listedFile(path, approved, ''),
    });
    const assets = new Map([...plan.assets].map(([name, source]) => [name, sources.get(source)!]));
    return renderAll(work, plan, ff, { ...pageFiles, assets }, sources, { jobFolder, folder }, signal);
  });
  const upload = await uploadFirst(work, plan, outputs, signal);
  const { version, source, installed_now } = ff;
  progress(work, 'done', 1);
  return {
    title: plan.title,
    outputs,
    output_dir: folder,
    render_seconds: Math.round((performance.now() - since) / 1000),
    ffmpeg: { version, source, installed_now },
    ...(pageFiles.refused.size > 0 && { blocked_requests: [...pageFiles.refused] }),
    ...(upload && { upload }),
    cost_usd: round3(cost),
    note: "Rendered on the owner's computer. Every output is listed with its path; describe only what these results say. The video opened beside the conversation in the desktop app.",
  };
}

async function fetchPlan({ payload }: VideoWork, signal: AbortSignal): Promise<VideoPlan> {
  const path = platformPath(textOrJson(payload.plan_url));
  if (!path) throw new Error('the plan address is not a platform file of this account');
  const answer = await fetchPlatformFile(path, signal);
  if (!answer.ok) {
    await answer.body?.cancel();
    throw new Error(`could not fetch the plan: HTTP ${answer.status}`);
  }
  const bytes = await readBodyLimited(answer, MAX_PLAN_BYTES).catch((failure: unknown) => {
    throw (failure as { code?: string }).code === 'too_large' ? new Error('the plan is too large') : failure;
  });
  if (sha256(bytes) !== payload.plan_sha256) {
    throw new Error(
      'the plan on the platform is not the plan the approval card described; nothing was rendered',
    );
  }
  return normalizePlan(JSON.parse(bytes.toString('utf8')));
}

/** Throws if the plan does more than the approval card said, which was based on the agent's own description. */
async function checkPlan(plan: VideoPlan, { payload }: VideoWork, outputDir: string, approved: Approved) {
  for (const path of localSources(plan)) {
    await listedFile(path, approved, '; nothing was rendered');
    const { decision, reason } = approved.decide('read_file', path);
    if (decision === 'deny') throw new Error(`this computer's permissions refuse reading ${path}: ${reason}`);
  }
  for (const { aspect } of plan.exports) {
    const [name = ''] = outputNames(plan.filename, aspect, plan.exports.length > 1);
    const { decision, reason } = approved.decide('video_render', join(outputDir, name));
    if (decision === 'deny')
      throw new Error(`this computer's permissions refuse writing ${join(outputDir, name)}: ${reason}`);
  }
  if (needsHearing(plan) && !payload.sends_audio) {
    throw new Error(
      'the plan sends audio to the platform, which the approval card did not say (sends_audio); nothing was rendered',
    );
  }
}

function needsHearing({ captions, voiceover }: VideoPlan): boolean {
  if (captions?.from === 'audio') return true;
  return captions?.from === 'voiceover' && voiceover?.words.length === 0;
}

/**
 * A file's real path when the approval card was made, since a link may lead elsewhere by now. Throws for a file that
 * wasn't listed on the card.
 */
async function listedFile(path: string, approved: Approved, outcome: string): Promise<string> {
  const place = approved.placeOf(path);
  if (!place)
    throw new Error(`the plan reads ${resolve(path)}, which the approval card did not list${outcome}`);
  if (!existsSync(place)) throw new Error(`file not found: ${resolve(path)}`);
  await checkPlainFile(place);
  return place;
}

async function renderAll(
  work: VideoWork,
  plan: VideoPlan,
  ff: EnsuredEncoder,
  pageFiles: PageFiles,
  sources: Map<string, string>,
  { jobFolder, folder }: { jobFolder: string; folder: string },
  signal: AbortSignal,
) {
  const info = await readSources(plan, ff, sources);
  const shared: ExportContext['shared'] = {};
  const outputs: VideoOutput[] = [];
  let cost = 0;
  for (const [index, wanted] of plan.exports.entries()) {
    const { aspect, fit } = wanted;
    const dir = join(jobFolder, `e${index}`);
    await mkdir(dir);
    const context: ExportContext = {
      plan,
      ff,
      dir,
      frame: { ...sizeFor(aspect, plan.quality), fps: plan.fps },
      signal,
      pageFiles,
      sources,
      info,
      seq: 0,
      fit,
      agentId: work.agent_id,
      shared,
      cost: 0,
      tick(stage_label, fraction) {
        const done = (index + Math.min(1, fraction)) / plan.exports.length;
        progress(work, 'rendering', done, { stage_label, export: aspect });
      },
    };
    const names = outputNames(plan.filename, aspect, plan.exports.length > 1);
    outputs.push(await renderExport(context, wanted, folder, names));
    cost += context.cost;
  }
  return { outputs, cost };
}

/** Reads all files first, so that a broken one fails before anything is rendered. */
async function readSources(plan: VideoPlan, { ffprobe }: EnsuredEncoder, sources: Map<string, string>) {
  const info = new Map<string, MediaFile>();
  const read = async (source: string) => {
    const file = sources.get(source)!;
    const known = info.get(file) ?? (await probe(ffprobe, file));
    info.set(file, known);
    return { name: basename(file), ...known };
  };
  for (const part of [...plan.scenes, ...plan.overlays]) {
    if (part.kind !== 'footage' && part.kind !== 'broll') continue;
    const { has_video, name } = await read(part.source);
    if (!has_video) throw new Error(`${name} has no picture`);
  }
  for (const sound of [plan.voiceover, plan.music]) {
    if (!sound) continue;
    const { has_audio, name } = await read(sound.source);
    if (!has_audio) throw new Error(`${name} has no sound`);
  }
  return info;
}

async function uploadFirst(
  work: VideoWork,
  { title }: VideoPlan,
  outputs: VideoOutput[],
  signal: AbortSignal,
): Promise<VideoRenderResult['upload']> {
  const { payload, agent_id } = work;
  const [first] = outputs;
  if (!payload.upload || !first || !agent_id) return undefined;
  progress(work, 'uploading', 0.99);
  if (first.size_bytes > MAX_UPLOAD_BYTES)
    return { skipped: 'the file is larger than 300 MB; it stays on this computer' };
  const { path } = first;
  const send = async () =>
    apiUpload<Fields>(
      '/api/desktop/video/upload',
      basename(path),
      await readFile(path),
      'video/mp4',
      { agent_id, title },
      { signal },
    );
  const { download_url, document_attachment } = await send().catch((failure: unknown) => {
    const made = outputs.map(({ path }) => path).join(', ');
    throw new Error(`the video was made but not uploaded: ${messageOf(failure)}. It is here: ${made}`);
  });
  return { download_url: textOrJson(download_url), document_attachment: document_attachment ?? null };
}
