/** Reads the owner's video files for an agent: sizes, silences and, if allowed, the spoken words. */
import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { asNumber, textOrJson } from '../foundation/outside-values.ts';
import type { Approved, VideoWork } from './approved.ts';
import { ensure, type EnsuredEncoder } from './encoder/encoder.ts';
import { probe, silences, type MediaSummary } from './encoder/media.ts';
import { withJobFolder } from './job-folders.ts';
import { round3 } from './plan/values.ts';
import { progress } from './progress.ts';
import { wordsFor } from './speech-words.ts';

const MOST_SILENCES = 600;
const MOST_WORDS = 12_000;

interface Unread {
  path: string;
  error: string;
}

interface Read extends MediaSummary {
  path: string;
  silences?: [from: number, to: number][];
  speech_seconds?: number;
  words?: [text: string, start: number, end: number][];
  words_format?: string;
  audio_sent_to_platform?: true;
}

export interface VideoProbeResult {
  files: (Read | Unread)[];
  ffmpeg: Pick<EnsuredEncoder, 'version' | 'source' | 'installed_now'>;
  cost_usd: number;
}

export async function probeVideos(
  work: VideoWork,
  paths: string[],
  approved: Approved,
  signal: AbortSignal,
): Promise<VideoProbeResult> {
  const onProgress = (fraction: number) => progress(work, 'installing_ffmpeg', fraction);
  const ff = await ensure({ signal, onProgress });
  const files: (Read | Unread)[] = [];
  let cost = 0;
  await withJobFolder('probe', async (folder) => {
    for (const [index, path] of paths.entries()) {
      signal.throwIfAborted();
      const tell = (stage: 'reading' | 'transcribing') =>
        progress(work, stage, index / paths.length, { file: basename(path) });
      tell('reading');
      const place = placeToRead(path, approved);
      if (typeof place !== 'string') {
        files.push({ path, ...place });
        continue;
      }
      const { cost_usd, ...found } = await readFile(
        work,
        ff,
        place,
        folder,
        () => tell('transcribing'),
        signal,
      );
      files.push({ path, ...found });
      cost += cost_usd;
    }
  });
  const { version, source, installed_now } = ff;
  return { files, ffmpeg: { version, source, installed_now }, cost_usd: round3(cost) };
}

function placeToRead(path: string, approved: Approved): string | { error: string } {
  const { decision, reason } = approved.decide('read_file', path);
  if (decision === 'deny') return { error: `refused by this computer's permissions: ${reason}` };
  if (!existsSync(path)) return { error: 'file not found' };
  return approved.placeOf(path) ?? { error: 'it leads somewhere else now; it was not read' };
}

async function readFile(
  { payload, agent_id: agentId }: VideoWork,
  ff: EnsuredEncoder,
  file: string,
  folder: string,
  onTranscribing: () => void,
  signal: AbortSignal,
): Promise<Omit<Read, 'path'> & { cost_usd: number }> {
  const { color_space: _, ...summary } = await probe(ff.ffprobe, file);
  const found: Omit<Read, 'path'> = { ...summary, duration: round3(summary.duration) };
  if (!summary.has_audio) return { ...found, cost_usd: 0 };
  if (payload.silences !== false) {
    const wished = {
      threshold_db: asNumber(payload.threshold_db) || -35,
      min_silence: asNumber(payload.min_silence) || 0.45,
    };
    const quiet = (await silences(ff.ffmpeg, file, { ...wished, signal })).map(
      ({ from, to }) => [round3(from), round3(Math.min(to, summary.duration))] as [number, number],
    );
    found.silences = quiet.slice(0, MOST_SILENCES);
    found.speech_seconds = round3(
      quiet.reduce((speech, [from, to]) => speech - Math.max(0, to - from), summary.duration),
    );
  }
  if (payload.transcribe !== true) return { ...found, cost_usd: 0 };
  onTranscribing();
  const known = { text: textOrJson(payload.text), language: textOrJson(payload.language) };
  const { words, cost_usd } = await wordsFor(ff, file, folder, { ...known, agentId, signal });
  found.words = words.slice(0, MOST_WORDS).map(({ text, start, end }) => [text, start, end]);
  found.words_format = '[text, start_seconds, end_seconds]';
  found.audio_sent_to_platform = true;
  return { ...found, cost_usd };
}
